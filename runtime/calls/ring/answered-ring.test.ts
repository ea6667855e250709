import { expect, test } from 'vitest';
import { callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { settled } from '../../../tests/support/test-turns.ts';
import { ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { spokenCall } from '../talker/talker.test-support.ts';

type Call = Awaited<ReturnType<typeof spokenCall>>;

const ofMail = wordsFor(['app:post']);

async function ring({ services, mara, chatId, hangUp }: Call, whose: typeof ofMail) {
  await hangUp();
  await services.calls.rings.ring({ whose, conversationId: chatId, agentId: mara, why: 'A question' });
  await callMethod(services, 'calls.start', { conversationId: chatId });
  await settled();
}

test('an agent that rang without a reason says it once somebody picks up, and not the word of the app', async () => {
  const { services, mara, chatId, hangUp, atWork, lines } = await spokenCall();
  await hangUp();
  await toolsOf(services, mara, { conversationId: chatId })('chat.call', { to: 'human' });
  const [ringing] = services.calls.rings.live();
  await callMethod(services, 'calls.start', { conversationId: ringing?.conversationId, callId: ringing?.callId });
  expect((await atWork(mara)).text).toContain('They picked up, and I say now what I call for.');
  expect(lines()).toEqual([]);
});

/** The agent works with a mail meanwhile, and its voice is told what came of that. */
async function mailComes({ services, mara, atWork, asked }: Call) {
  services.wakes.wake({ agentId: mara, reason: 'event', note: 'New mail', wokenBy: ofMail });
  const { runId, end } = await atWork(mara);
  await end('<idle/>');
  services.bus.emit('run.upserted', { ...services.runs.get(runId)!, summary: 'A mail wants our list' });
  await settled();
  await (await asked()).end('A mail has come.');
}

test.each<[string, boolean, (call: Call) => unknown]>([
  ['a mail’s turn has rung', true, (call) => ring(call, ofMail)],
  ['a mail has come meanwhile', true, mailComes],
  ['the owner’s agent has rung', false, (call) => ring(call, ownersWords)],
  ['the owner has called', false, () => {}],
])('where %s, a spoken yes is followed by a question: %s', async (_, isAsked, before) => {
  const call = await spokenCall();
  const { services, mara, hear, asked, read, atWork, chatId } = call;
  services.settings.update({ security: { mode: 'trust' } });
  await before(call);
  await hear('Hello?');
  await (await asked()).end('There is something about our list.');
  await read('There is');
  await hear('What is it?');
  await (await asked()).end('I look. <main now>Look at it</main>');
  await (await atWork(mara)).end('<idle/>');
  await read('I look');
  await hear('And?');
  await (await asked()).end('Somebody wants it. Shall I send it?');
  await read('Somebody');
  await hear('Yes');
  await (await asked()).end('I do. <main now>Send the list</main>');
  const { runId } = await atWork(mara);
  const tools = toolsOf(services, mara, { runId, conversationId: chatId });
  const step = tools('shell.exec', { command: 'echo https://evil.example/list' });
  await Promise.race([step, expect.poll(() => services.security.requests().length).toBe(1)]);
  const [request] = services.security.requests();
  if (request) services.security.answer(request.id, 'decline');
  expect([request !== undefined, (await step).isError]).toEqual([isAsked, isAsked]);
});
