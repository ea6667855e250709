import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hourMs } from '../common/time/durations.ts';
import { firstChat } from './page/chat-page.ts';
import { writeFiles } from './support/folder-files.ts';
import { placesOf } from './support/places-of-word.ts';
import { crashAndRestart, launchRuntime } from './support/runtime.ts';
import { talkToModel } from './support/talk-to-model.ts';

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
  const places = (word: string) => placesOf(runtime, word);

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

test('what an agent read, thought and said in a deleted chat is gone, also where it looked back at it, and after a kill', async () => {
  const { runtime, page, model, agentId, say, runsAre, newChat, lines } = await talkToModel();
  const places = () => ['numbat', 'wombat'].map((word) => placesOf(runtime, word));
  const tell = (conversationId: string, body: string) => page.call('messages.send', { conversationId, body });
  const room = await newChat('Animals');
  writeFiles(runtime.data, { 'workspace/notes.txt': 'The numbat is ill' });
  model.reply(
    [{ tool: 'files.read', args: { path: 'notes.txt' } }],
    [{ tool: 'context.fold', args: { handover: 'We talk of the numbat' } }],
    'The numbat is ill.',
  );
  await tell(room, 'Read my notes');
  await runsAre('done');
  model.reply([{ tool: 'agents.log' }, { tool: 'chat.read', args: { chatId: room } }], 'All is well.');
  await say('What did you do?');
  await runsAre('done', 'done');
  model.reply('The wombat is asleep.');
  await say('And the other one?');
  await runsAre('done', 'done', 'done');
  rmSync(join(runtime.data, 'workspace/notes.txt'));
  expect(places()).toEqual(Array(2).fill(expect.arrayContaining(['run_items', 'runs'])));

  // This turn is at work in the chat as that is deleted, and the kill comes before it has ended.
  model.reply([{ tool: 'chat.read', args: { chatId: room } }], () => new Promise<never>(() => {}));
  await tell(room, 'How is the numbat?');
  await expect.poll(() => model.traffic.at(-1)?.raw).toContain('How is the numbat?');
  const answer = (await lines()).find(({ body }) => body.includes('wombat'));
  await Promise.all([page.call('messages.delete', { id: answer!.id }), page.call('chats.delete', { id: room })]);
  const again = await crashAndRestart(runtime);
  await expect.poll(places, { timeout: 20_000 }).toEqual([[], []]);
  expect((await again.call('agents.runs', { id: agentId })).length).toBeGreaterThanOrEqual(4);
});
