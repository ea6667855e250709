import { readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gate } from '../fakes/model-server/steps.ts';
import { sha256Hex } from '../machine/encodings.ts';
import { sample } from '../runtime/media/samples.test-support.ts';
import { maxPathBytes } from '../runtime/media/store/file-limits.ts';
import { agentFolderPath } from '../runtime/storage/agent-folder.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';
import { talkToModel } from './support/talk-to-model.ts';
import { tempFolder } from './support/temp-folder.ts';

test('attached files reach the model, and the file that the agent names can be fetched', async () => {
  const { runtime, model, say, answers, runsAre } = await talkToModel('messages');
  const upload = (name: string, bytes = sample(name)) =>
    runtime.call('files.upload', { name, dataBase64: bytes.toString('base64') });
  const files = await Promise.all([
    upload('notes.txt', Buffer.from(`Bring the keys. ${'x'.repeat(9000)}`)),
    ...['letter.pdf', 'sheet.xlsx', 'picture.png', 'sound.wav'].map((name) => upload(name)),
  ]);
  model.reply(
    [{ tool: 'files.write', args: { path: 'summary.txt', content: 'All is well.' } }],
    'Here:\n```ui\n{"type":"file","path":"summary.txt"}\n```',
  );
  await say('Read these', { attachments: files.map(({ id }) => ({ fileId: id })) });
  await runsAre('done');

  const sent = JSON.stringify(model.requests[0]);
  const picture = sample('picture.png').toString('base64');
  for (const part of [
    'Bring the keys.',
    'characters are left: files.read {',
    'The rent is 900 €.',
    '| Lamp | 2.5 |',
    picture,
    'no transcript',
  ]) {
    expect(sent).toContain(part);
  }
  const id = sha256Hex('All is well.');
  await expect.poll(async () => (await answers()).at(-1)?.body).toContain(id);
  const answer = await fetch(`${runtime.url}/files/${id}?token=${runtime.token}`, { headers: { range: 'bytes=-5' } });
  expect([answer.status, await answer.text()]).toEqual([206, 'well.']);
  expect(runtime.problems()).toEqual([]);
});

test('a kill during a write leaves a part and no blob', async () => {
  const runtime = await launchRuntime();
  const path = join(tempFolder(), 'large.bin');
  writeFileSync(path, '');
  truncateSync(path, maxPathBytes);
  const blobs = join(runtime.data, 'blobs');
  const written = () =>
    readdirSync(blobs, { recursive: true, encoding: 'utf8' }).filter((name) => {
      const stats = statSync(join(blobs, name));
      return stats.isFile() && stats.size > 0;
    });
  runtime.call('files.uploadPath', { path }).catch(() => {});
  await expect.poll(written, { interval: 5 }).toHaveLength(1);

  const again = await crashAndRestart(runtime);
  expect(written()).toEqual([expect.stringMatching(/\.part$/)]);
  expect(again.withData((db) => db.all('SELECT id FROM files'))).toEqual([]);
});

test('an agent at work hears at once of a picture that comes, and how to look at it', async () => {
  const { runtime, model, say, runsAre } = await talkToModel('messages');
  const dataBase64 = sample('picture.png').toString('base64');
  const { id: fileId } = await runtime.call('files.upload', { name: 'a.png', dataBase64 });
  const rest = gate();
  model.reply([rest, { tool: 'files.list', args: {} }], 'Done.');
  await say('Begin');
  await expect.poll(() => model.requests).toHaveLength(1);
  await say('And this', { attachments: [{ fileId }] });
  rest.open();
  await runsAre('done');
  expect(model.requests.at(-1)?.raw).toMatch(/And this.*media\.view/s);
});

test("a chosen picture becomes an agent's avatar, with a copy in its folder, and cannot be deleted", async () => {
  const { runtime, agentId } = await talkToModel();
  const picture = sample('picture.png');
  const { id } = await runtime.call('files.upload', { name: 'a.png', dataBase64: picture.toString('base64') });
  await runtime.call('agents.update', { id: agentId, patch: { avatar: { kind: 'image', value: id, color: 1 } } });
  expect(readFileSync(join(agentFolderPath(runtime.data, agentId), 'avatar.png'))).toEqual(picture);
  await expect(runtime.call('media.delete', { fileId: id })).rejects.toThrow("still used by an agent's avatar");

  const part = (range: string) => fetch(`${runtime.url}/files/${id}?token=${runtime.token}`, { headers: { range } });
  expect(await (await part('bytes=1-3')).text()).toBe('PNG');
  expect((await part(`bytes=${picture.length}-`)).status).toBe(416);
});
