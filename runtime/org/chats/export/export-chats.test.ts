import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { dayMs } from '../../../../common/time/durations.ts';
import { callMethod } from '../../../../tests/support/call-method.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import type { Services } from '../../../services.ts';

const exported = (services: Services, conversationIds: string[], dir?: string) =>
  callMethod(services, 'chats.export', { conversationIds, dir });
const filesIn = (dir: string) =>
  readdirSync(dir, { recursive: true, encoding: 'utf8' })
    .filter((path) => /\.\w+$|\w{64}$/.test(path))
    .sort();
const linesOf = (path: string) =>
  readFileSync(path, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

test('an export holds every settled line by month, masked, and each stored file once', async () => {
  const blob = join(tempFolder(), 'blob');
  writeFileSync(blob, 'bytes');
  const [kept, deleted, away] = ['a', 'b', 'c'].map((sign) => sign.repeat(64)) as [string, string, string];
  const apiKey = `sk-ant-api03-${'Ab3x'.repeat(12)}`;
  const { services, mara, ann, chat, say } = await testCompany({
    files: {
      get: (id) => (id === deleted ? undefined : { id, name: '', mime: '', size: 5, createdAt: 1 }),
      local: async (id) => (id === kept ? blob : `${blob}-elsewhere`),
    },
    secrets: {
      redact(text) {
        if (text.includes(apiKey)) throw new Error('The vault is locked.');
        return text.replace('hunter2', '[masked]');
      },
    },
  });
  const id = chat([mara], { id: '1.1.23', title: 'ÄRGER im Büro!', people: [ann] });
  const twin = chat([mara], { id: '1.12.3', title: 'Ärger im Büro' });
  const attachments = [kept, deleted, away].map((fileId) => ({ fileId, name: 'a.txt', mime: 'text/plain', size: 5 }));
  const first = say(id, 'It is hunter2', { attachments, priority: 'important' });
  say(twin, `Use ${apiKey}`, { attachments });
  services.chats.setMembers(id, { remove: [ann] }, ann);
  services.clock.advance(31 * dayMs);
  for (let n = 0; n < 501; n++) say(id, `Line ${n}`, { deliver: false });
  services.chats.messageStore.update({ ...say(id, 'Half', { authorId: mara }), state: 'streaming' });
  services.clock.advance(31 * dayMs);
  services.chats.edit(first.id, 'It is hunter2!', 'human');

  const { dir, ...counts } = await exported(services, [id, twin]);
  expect(counts).toEqual({ chats: 2, messages: 504, files: 1, missing: 1 });
  const folder = 'arger-im-buro-1123';
  const paths = [`${folder}-2/chat.json`, `${folder}-2/messages/2026-03.jsonl`, `${folder}/chat.json`];
  expect(filesIn(dir)).toEqual([
    ...paths,
    `${folder}/messages/2026-03.jsonl`,
    `${folder}/messages/2026-04.jsonl`,
    `files/${kept}`,
  ]);
  expect(JSON.parse(readFileSync(join(dir, folder, 'chat.json'), 'utf8'))).toMatchObject({
    format: 'ostrel-chat',
    members: [{ name: 'Owner' }, { name: 'Mara', role: 'lead' }, { name: 'Ann', leftAt: first.createdAt + 1 }],
  });
  expect(linesOf(join(dir, folder, 'messages/2026-03.jsonl'))[0]).toEqual({
    id: first.id,
    seq: 1,
    kind: 'text',
    level: 'important',
    body: 'It is [masked]!',
    attachments,

    author: { id: 'human', kind: 'human', name: 'Owner' },
    createdAt: first.createdAt,
    editedAt: services.clock.now(),
  });
  expect(readFileSync(join(dir, `${folder}-2/messages/2026-03.jsonl`), 'utf8')).not.toContain(apiKey);
  expect(basename((await exported(services, [twin])).dir)).toBe(`${basename(dir)}-2`);
});

test('exporting into a folder again drops only months that are gone; a refusal or failure leaves no half file', async () => {
  const { services, mara, chat, say } = await testCompany();
  const id = chat([mara], { id: 'ch_abc', title: '★' });
  say(id, 'Hello');
  const dir = tempFolder();
  await expect(exported(services, [id], 'relative')).rejects.toThrow('an absolute folder path');
  await expect(exported(services, [id, 'ch_missing0'], dir)).rejects.toThrow('Chat not found.');
  expect(filesIn(dir)).toEqual([]);

  const messages = join(dir, 'chat-chabc', 'messages');
  mkdirSync(messages, { recursive: true });
  for (const name of ['2020-01.jsonl', 'mine.txt']) writeFileSync(join(messages, name), '');
  await exported(services, [id], dir);
  expect(filesIn(messages)).toEqual(['2026-03.jsonl', 'mine.txt']);

  services.clock.advance(31 * dayMs);
  say(id, 'Later');
  mkdirSync(join(messages, '2026-04.jsonl'));
  await expect(exported(services, [id], dir)).rejects.toThrow();
  expect(filesIn(dir).filter((path) => path.endsWith('.tmp'))).toEqual([]);
});

test('what an agent has made is in the export of its chat', async () => {
  const { services, mara, chat, say } = await testCompany();
  const file = await services.files.put(Buffer.from('Report'), 'report.txt');
  const id = chat([mara]);
  services.media.record(file, id);
  say(id, `Done:\n\`\`\`ui\n{"type":"file","path":"report.txt","fileId":"${file.id}"}\n\`\`\``, { authorId: mara });
  const { dir, files } = await exported(services, [id], tempFolder());
  expect([files, readFileSync(join(dir, 'files', file.id), 'utf8')]).toEqual([1, 'Report']);
});

test('other accounts on this computer look into no export, also where they may look around', async () => {
  const { services, mara, chat, say } = await testCompany();
  const file = await services.files.put(Buffer.from('Pay'), 'pay.txt', 'text/plain');
  const id = chat([mara]);
  say(id, 'Her pay', { attachments: [{ ...file, fileId: file.id }] });
  const dir = tempFolder();
  chmodSync(dir, 0o755);
  await exported(services, [id], dir);
  expect(readdirSync(dir).map((name) => statSync(join(dir, name)).mode & 0o077)).toEqual([0, 0]);
});
