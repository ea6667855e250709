import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { secondMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { ownersAnswers, ownersWords, wordsFor } from '../../visibility/whose-words.ts';
import { realtimeCompany } from './realtime-call.test-support.ts';
import { RealtimeSession } from './realtime-sessions.ts';

const long = 'This answer goes on and on, because the one who gives it likes to talk at length.';
const engines = ['gpt-realtime', 'gemini-live'] as const;

test.each(engines)('%s: a spoken question is answered aloud, and both stand in the chat', async (engine) => {
  const { device, lines } = await realtimeCompany(engine, { reply: () => 'At nine.' });
  const page = await device();
  await page.say('When do we meet?');
  await page.hears('done');
  expect(page.sound()).toBe('At nine.');
  expect(page.kinds()).toEqual(['speaking', 'audio', 'done']);
  expect(lines()).toEqual(['human: When do we meet?', 'Mara: At nine.']);
});

test.each(engines)('%s: who speaks over an answer hears no more of it, and of the next one all', async (engine) => {
  const reply = (words: string) => (words === 'Tell me.' ? long : 'Fine.');
  const { device, lines } = await realtimeCompany(engine, { reply });
  const page = await device();
  await page.say('Tell me.');
  await page.hears('audio');
  const speaking = page.say('Enough of that.');
  await sleep(350);
  await page.call('calls.realtimeInterrupt', { sessionId: page.sessionId, playedMs: 400 });
  await speaking;
  await page.hears('done');
  expect(page.kinds()).toEqual(['speaking', 'audio', 'interrupted', 'speaking', 'audio', 'done']);
  const second = page.heard.slice(page.heard.findLastIndex(({ type }) => type === 'interrupted'));
  expect(page.sound(second)).toBe('Fine.');
  expect(lines()).toEqual([
    'human: Tell me.',
    'Mara: This answer goes on and…',
    'human: Enough of that.',
    'Mara: Fine.',
  ]);
});

test('who answers an agent that rings hears what it wants to say', async () => {
  const reply = (words: string) => (words.includes('Hungry?') ? 'Are you hungry?' : undefined);
  const { device, services, chatId, mara } = await realtimeCompany('gpt-realtime', { reply });
  const ring = { whose: ownersWords, conversationId: chatId, agentId: mara, why: 'Lunch', say: 'Hungry?' };
  const { callId } = await services.calls.rings.ring(ring);
  const page = await device(callers.window, { callId });
  await page.hears('done');
  expect(page.sound()).toBe('Are you hungry?');
});

test('a live voice that rang for others asks for them, and the owner’s answer to it is known for one', async () => {
  const { device, services, chatId, mara } = await realtimeCompany('gpt-realtime', { reply: () => 'Shall I send it?' });
  const ring = { whose: wordsFor(['app:post']), conversationId: chatId, agentId: mara, why: 'A mail' };
  const { callId } = await services.calls.rings.ring(ring);
  const page = await device(callers.window, { callId });
  await page.hears('done');
  await page.say('Yes');
  const heard = () => services.calls.live.hub.get(callId)?.lines.find(({ who }) => who === 'person');
  await vi.waitFor(() => expect(heard()?.text).toBe('Yes'));
  const asked = services.chats.messages(chatId).find(({ body }) => body === 'Shall I send it?');
  expect(asked?.meta.behind).toEqual(['app:post']);
  expect(heard()?.whose).toEqual(ownersAnswers([asked!.id]));
});

test('who answers an agent that rings can read why when no voice comes up', async () => {
  const { live, services, chatId, mara, lines } = await realtimeCompany('gpt-realtime');
  const ring = { whose: ownersWords, conversationId: chatId, agentId: mara, why: 'Shop', say: 'The shop is down.' };
  const { callId } = await services.calls.rings.ring(ring);
  live.refuses = 503;
  const open = callMethod(services, 'calls.realtimeOpen', { conversationId: chatId, callId }, callers.window);
  await expect(open).rejects.toThrow('The realtime model could not be reached.');
  expect(lines()).toEqual(['Mara: The shop is down.']);
});

test('a device whose microphone falls silent for ten seconds costs nothing more', async () => {
  const { device, timers, live, services } = await realtimeCompany('gpt-realtime');
  const page = await device();
  const speaksFor = async (seconds: number) => {
    for (let at = 0; at < seconds; at += 5) {
      await page.call('calls.realtimeSend', { sessionId: page.sessionId, audio: '' });
      await timers.pass(5 * secondMs);
    }
  };
  await speaksFor(30);
  expect(page.closed).toBe('');
  await timers.pass(5 * secondMs);
  await vi.waitFor(() => expect(page.closed).toBe('Realtime voice ended: nothing came from the microphone.'));
  await vi.waitFor(() => expect(live.callers[0]?.socket.readyState).toBe(3));
  expect(services.spend.list()).toHaveLength(1);
});

test('a link that is back after some seconds finds the voice where it was', async () => {
  const { device, timers, services } = await realtimeCompany('gpt-realtime', { reply: () => 'At nine.' });
  const page = await device();
  page.link.abort();
  await timers.pass(8 * secondMs);
  const { sessionId } = page;
  const again = new AbortController();
  onTestFinished(() => again.abort());
  const pull = callMethod(services, 'calls.realtimePull', { sessionId }, callers.window, { signal: again.signal });
  await callMethod(services, 'calls.realtimeSend', { sessionId, audio: '' });
  await timers.pass(8 * secondMs);
  await page.say('When do we meet?');
  expect((await pull).events[0]?.type).toBe('speaking');
  expect(services.calls.log.holds(page.callId)).toBe(true);
});

test('the voice is where the call is, and moves with it', async () => {
  const { device } = await realtimeCompany('gpt-realtime', { reply: () => 'At nine.' });
  const page = await device();
  const { callId } = page;
  await expect(device(callers.phone, { callId })).rejects.toThrow("This call's voice is on another device");
  expect(page.closed).toBe('');
  const phone = await device(callers.phone, { callId, takeover: true });
  await vi.waitFor(() => expect(page.closed).toBe('The call goes on on another device.'));
  await expect(page.say('Still here?')).rejects.toThrow('The realtime session ended.');
  await phone.say('When do we meet?');
  await phone.hears('done');
  expect(phone.sound()).toBe('At nine.');
});

test('what a device does not fetch fills neither the memory nor one answer', async () => {
  const timers = { set: () => 0, clear() {} };
  const session = new RealtimeSession('s', { chatId: '1', callId: 'c', device: 'pc' }, { timers, ended() {} });
  const minute = new Uint8Array(60 * 48_000);
  for (let minutes = 0; minutes < 10; minutes++) session.sound(minute);
  const { signal } = new AbortController();
  const pulled = [await session.pull(0, signal)];
  while (pulled.length < 15) pulled.push(await session.pull(pulled.at(-1)?.next ?? 0, signal));
  expect(pulled.flatMap(({ events }) => events)).toHaveLength(1500);
  expect(Math.max(...pulled.map((one) => JSON.stringify(one).length))).toBeLessThan(2_000_000);
});
