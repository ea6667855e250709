import { expect, test } from 'vitest';
import { talkToModel } from '../support/talk-to-model.ts';

test('a reminder from a deleted chat comes in the 1:1, costs one request, and the agent goes on answering', async () => {
  const { page, model, newChat, answers, chatId, say, working } = await talkToModel();
  const garden = await newChat('Garden');
  model.reply({ tool: 'tasks.remind', args: { text: 'Water the plants', repeat: { every: '1d' } } }, 'I will. <idle/>');
  await page.call('messages.send', { conversationId: garden, body: 'Remind me of the plants' });
  await expect.poll(() => answers(garden)).toHaveLength(1);
  await expect.poll(working).toEqual([]);
  await page.call('chats.delete', { id: garden });

  const asked = model.requests.length;
  model.reply('The plants are thirsty. <idle/>');
  const [note] = await page.call('schedules.list');
  await page.call('schedules.update', { id: note!.id, spec: { at: Date.now() + 300 } });
  await expect.poll(() => answers()).toMatchObject([{ body: 'The plants are thirsty.' }]);
  expect(model.requests.at(-1)?.news).toContain('The chat "Garden" in which I set this was deleted.');

  model.reply('Yes. <idle/>');
  await say('Are you there?');
  await expect.poll(() => answers(chatId)).toHaveLength(2);
  await expect.poll(working).toEqual([]);
  expect(model.requests).toHaveLength(asked + 2);
});
