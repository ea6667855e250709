import { expect, test } from 'vitest';
import { hourMs } from '../common/time/durations.ts';
import { firstChat } from './page/chat-page.ts';
import { filesHolding } from './support/folder-files.ts';
import { launchRuntime } from './support/runtime.ts';

test('nothing that was derived of a deleted line, chat, task, secret or file outlasts it', async () => {
  const runtime = await launchRuntime({ env: { OSTREL_TEST_FILE_GRACE_MS: '0' } });
  const { chatId, agentId } = await firstChat(runtime);
  await runtime.call('agents.update', { id: agentId, patch: { status: 'paused' } });
  const attached = async (word: string) => {
    const dataBase64 = btoa(`The ${word} is here`);
    const { id: fileId, ...file } = await runtime.call('files.upload', { name: `${word}.txt`, dataBase64 });
    return { fileId, ...file };
  };
  const write = async (conversationId: string, word: string) =>
    runtime.call('messages.send', { conversationId, body: `A ${word}`, attachments: [await attached(word)] });
  /** The tables and files that hold the word. */
  const places = (word: string) => {
    const tables = runtime.withData((db) =>
      db
        .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE '%_fts_%'")
        .flatMap(({ name }) => (JSON.stringify(db.all(`SELECT * FROM "${name}"`)).includes(word) ? name : [])),
    );
    return [...tables, ...filesHolding(runtime.data, word).filter((name) => !name.startsWith('ostrel.db'))];
  };

  const line = await write(chatId, 'wombat');
  const chat = await runtime.call('chats.create', { title: 'The numbat', agentIds: [agentId], firstMessage: 'numbat' });
  await write(chat.id, 'numbat');
  await runtime.call('notes.save', { conversationId: chat.id, text: 'numbat' });
  const spec = { type: 'once', at: Date.now() + hourMs } as const;
  await runtime.call('messages.schedule', { conversationId: chat.id, body: 'numbat', spec });
  const task = await runtime.call('tasks.create', {
    title: 'Feed the quokka',
    to: agentId,
    notes: 'quokka',
    at: Date.now() + hourMs,
  });
  const room = await runtime.call('chats.thread', { taskId: task.id });
  await write(room.id, 'quokka');
  await runtime.call('secrets.save', { id: 'wifi', label: 'The dingo', kind: 'note', value: 'dingo-0815' });
  const file = await attached('possum');
  await runtime.call('media.keep', { fileId: file.fileId });
  await runtime.call('media.describe', { fileId: file.fileId, description: 'A possum' });
  const words = ['wombat', 'numbat', 'quokka', 'dingo', 'possum'];
  expect(words.filter((word) => places(word).length === 0)).toEqual([]);

  await runtime.call('messages.delete', { id: line.id });
  await runtime.call('chats.delete', { id: chat.id });
  await runtime.call('tasks.delete', { id: task.id });
  await runtime.call('secrets.delete', { id: 'wifi' });
  await runtime.call('media.delete', { fileId: file.fileId });
  for (const word of words) await expect.poll(() => places(word), { message: word, timeout: 20_000 }).toEqual([]);
});
