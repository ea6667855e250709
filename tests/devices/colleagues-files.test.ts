import { expect, test } from 'vitest';
import { imageSize } from '../../machine/files/image-size.ts';
import { photo, sample } from '../../runtime/media/samples.test-support.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, twoPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };

const upload = (pc: RuntimeProcess, bytes: Buffer, name: string) =>
  pc.call('files.upload', { name, dataBase64: bytes.toString('base64') });
/** What the page of that PC gets for the file. */
const shown = async ({ url, token }: RuntimeProcess, id: string) => {
  const answer = await fetch(`${url}/files/${id}?token=${token}`);
  return answer.ok ? Buffer.from(await answer.arrayBuffer()).toString('base64') : answer.status;
};

test('a colleague on a PC of their own sees the pictures of the company’s lines, and the company sees theirs', async () => {
  const [home, anns] = await twoPcs();
  await joinAs('member', home, anns, 'Ann');
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
  const { id: mara } = await home.call('agents.create', { name: 'Mara' });
  const [picture, long] = [sample('picture.png'), Buffer.alloc(3_000_000, 'A long tale. ')];
  const [attached, face, closed] = [
    await upload(home, long, 'tale.txt'),
    await upload(home, picture, 'face.png'),
    await upload(home, Buffer.from('Salaries'), 'salaries.txt'),
  ];
  await home.call('agents.update', { id: mara, patch: { avatar: { kind: 'image', value: face.id } } });
  const { id: chat } = await home.call('chats.create', { title: 'Launch', agentIds: [], people: [ann] });
  await home.call('messages.send', { conversationId: chat, body: 'Read this', attachments: [{ fileId: attached.id }] });
  const linesOf = async (pc: RuntimeProcess) =>
    (await pc.call('chats.list')).some(({ id }) => id === chat)
      ? (await pc.call('messages.list', { conversationId: chat })).map(({ body }) => body)
      : [];
  await expect.poll(() => linesOf(anns), poll).toContain('Read this');
  expect(await shown(anns, attached.id)).toBe(long.toString('base64'));
  expect(await anns.call('files.get', { id: face.id })).toMatchObject({ mime: 'image/png', size: picture.length });
  await expect.poll(() => shown(anns, face.id), poll).toBe(picture.toString('base64'));
  expect(await shown(anns, closed.id)).toBe(404);

  const place = '48.2N 16.3E';
  const garden = await upload(home, photo(place), 'garden.jpg');
  await home.call('messages.send', { conversationId: chat, body: 'Our garden', attachments: [{ fileId: garden.id }] });
  const photoOn = async (pc: RuntimeProcess) =>
    (await pc.call('messages.list', { conversationId: chat })).at(-1)?.attachments[0]?.fileId ?? '';
  await expect.poll(() => photoOn(anns), poll).toMatch(/./);
  const sizeThere = async () => {
    const there = Buffer.from(String(await shown(anns, await photoOn(anns))), 'base64');
    expect(there.includes(place)).toBe(false);
    return imageSize(there, 'image/jpeg');
  };
  await expect.poll(sizeThere, poll).toEqual(imageSize(photo(place), 'image/jpeg'));
  expect(await shown(anns, garden.id)).toBe(404);

  const hers = await upload(anns, Buffer.from('My sketch'), 'sketch.txt');
  await anns.call('messages.send', { conversationId: chat, body: 'Mine', attachments: [{ fileId: hers.id }] });
  await expect.poll(() => linesOf(home), poll).toContain('Mine');
  await expect.poll(() => shown(home, hers.id), poll).toBe(Buffer.from('My sketch').toString('base64'));
}, 120_000);
