import { expect, test } from 'vitest';
import { gate } from '../../../fakes/model-server/steps.ts';
import { talkToModel } from '../../support/talk-to-model.ts';
import { geminiPeer } from '../acp/gemini-peer.ts';
import { claudePeer } from '../claude/claude-peer.ts';
import { codexPeer } from '../codex/codex-peer.ts';
import { patiently, talkToPeer } from './talk-to-peer.ts';

const engines = [
  ['Codex', () => talkToPeer(codexPeer)],
  ['Claude Code', () => talkToPeer(claudePeer)],
  ['Gemini CLI', () => talkToPeer(geminiPeer)],
  ['the Anthropic API', () => talkToModel('messages')],
  ['the OpenAI API', () => talkToModel('responses')],
  ['chat completions', () => talkToModel('chat')],
] as const;

const story = Array.from({ length: 120 }, (_, n) => `Sentence ${n + 1} of it.`).join(' ');

test.each(engines.flatMap(([name, start]) => [[name, 'the same', start] as const, [name, 'another', start] as const]))(
  '%s: an answer stays whole when a line comes into %s chat while it is written',
  async (_, where, start) => {
    const { model, say, answers, page, chatId, newChat } = await start();
    const otherId = where === 'another' ? await newChat('Dentist') : chatId;
    const held = gate();
    model.reply({ text: story, pieceLength: 80, paceMs: 40, pause: { after: 'Sentence 95 of it.', wait: held.wait } });
    model.respond = () => (otherId === chatId ? 'At noon.' : `<chat to="${otherId}">At noon.</chat>`);
    await say('Tell me the story');
    await expect.poll(async () => (await answers()).at(-1)?.body, patiently).toContain('Sentence 95');
    await page.call('messages.send', { conversationId: otherId, body: 'When is the dentist?' });
    held.open();

    await expect.poll(async () => (await answers(otherId)).at(-1)?.body, patiently).toBe('At noon.');
    await expect.poll(() => page.call('agents.activity'), patiently).toEqual([]);
    expect((await answers()).map(({ body }) => body)).toEqual([story, ...(otherId === chatId ? ['At noon.'] : [])]);
    expect(model.requests.at(-1)?.raw).toContain(story);
  },
);

test.each(engines)('%s: two chats that ask during an answer each get theirs', async (_, start) => {
  const { model, say, answers, page, newChat } = await start();
  const trainId = await newChat('Train');
  const held = gate();
  model.reply({ text: story, pieceLength: 80, paceMs: 40, pause: { after: 'Sentence 95 of it.', wait: held.wait } });
  model.respond = ({ news }) =>
    [
      news.includes('When does it leave?') && `<chat to="${trainId}">At seven.</chat>`,
      news.includes('When is the dentist?') && 'At noon.',
    ]
      .filter(Boolean)
      .join('\n\n') || '<idle/>';
  await say('Tell me the story');
  await expect.poll(async () => (await answers()).at(-1)?.body, patiently).toContain('Sentence 95');
  await say('When is the dentist?');
  await page.call('messages.send', { conversationId: trainId, body: 'When does it leave?' });
  held.open();

  await expect.poll(async () => (await answers(trainId)).at(-1)?.body, patiently).toBe('At seven.');
  await expect.poll(() => page.call('agents.activity'), patiently).toEqual([]);
  expect((await answers()).map(({ body }) => body)).toEqual([story, 'At noon.']);
  expect((await answers(trainId)).map(({ body }) => body)).toEqual(['At seven.']);
});

test.each(engines)(
  '%s: a line that is corrected while it is answered is answered as it reads now',
  async (_, start) => {
    const { model, say, answers, page } = await start();
    const held = gate();
    model.reply({ text: story, pieceLength: 80, paceMs: 40, pause: { after: 'Sentence 95 of it.', wait: held.wait } });
    model.respond = ({ news }) => (news.includes('the fox') ? 'The fox slept.' : '<idle/>');
    const { id } = await say('Tell me of the bear');
    await expect.poll(async () => (await answers()).at(-1)?.body, patiently).toContain('Sentence 95');
    await page.call('messages.edit', { id, body: 'Tell me of the fox' });
    held.open();

    await expect.poll(async () => (await answers()).at(-1)?.body, patiently).toBe('The fox slept.');
    await expect.poll(() => page.call('agents.activity'), patiently).toEqual([]);
    expect((await answers()).map(({ body }) => body)).toEqual([story, 'The fox slept.']);
  },
);
