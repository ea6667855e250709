import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { storedFilePath } from '../../machine/files/stored-file-path.ts';
import { launchRuntime } from '../support/runtime.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { joinAs, twoPcs } from './two-pcs.ts';

const poll = { timeout: 60_000 };
const upload = (pc: RuntimeProcess, text: string) =>
  pc.call('files.upload', { name: `${text}.jpg`, dataBase64: Buffer.alloc(200_000, text).toString('base64') });

test('a new PC takes all photos over from the old one, though it was killed in between, and keeps them without it', async () => {
  const [old, bought] = await twoPcs();
  const { id: conversationId } = await old.call('chats.create', { title: 'Holidays', agentIds: [] });
  const photos: string[] = [];
  for (let nth = 0; nth < 40; nth++) {
    const { id: fileId } = await upload(old, `Photo ${nth} `);
    await old.call('messages.send', { conversationId, body: '', attachments: [{ fileId }] });
    photos.push(fileId);
  }
  const { id: inLibrary } = await upload(old, 'Portrait ');
  await old.call('media.keep', { fileId: inLibrary });
  const all = [...photos, inLibrary];
  const lackingOn = (pc: RuntimeProcess) =>
    all.filter((id) => !existsSync(storedFilePath(join(pc.data, 'blobs'), id))).length;

  await joinAs('owner', old, bought, 'New');
  await expect.poll(() => lackingOn(bought), { ...poll, interval: 5 }).toBeLessThan(all.length);
  await bought.stop('SIGKILL');
  const again = await launchRuntime({ data: bought.data, env: bought.env, peer: 'lan' });
  await expect.poll(() => lackingOn(again), poll).toBe(0);

  const { id: oldPc } = (await again.call('devices.list')).find(({ self }) => !self) ?? { id: '' };
  expect(await again.call('devices.filesMade', { id: oldPc })).toMatchObject({ stored: 0, isThere: true });
  await again.call('devices.revoke', { id: oldPc });
  await old.stop('SIGKILL');
  await expect.poll(async () => (await again.call('media.list', {})).map(({ fileId }) => fileId)).toContain(inLibrary);
  const { status } = await fetch(`${again.url}/files/${photos[0]}?token=${again.token}`);
  expect([status, lackingOn(again)]).toEqual([200, 0]);
}, 180_000);
