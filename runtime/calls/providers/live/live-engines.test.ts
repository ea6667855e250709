import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { systemClock } from '../../../../common/time/clock.ts';
import { LiveService } from '../../../../fakes/live-voice/live-service.ts';
import { emptyMachine } from '../../../../tests/support/empty-machine.ts';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { anAccount } from '../../../models/accounts/account.test-support.ts';
import type { Services } from '../../../services.ts';
import type { VoiceEvents } from '../../voices/voice-engine.ts';
import { codexLive, gptLive } from './live-engines.ts';

const secret = 'made-up-token-of-nobody';

async function caller(door: 'plan' | 'key') {
  const service = await LiveService.start();
  onTestFinished(() => service.close());
  const { baseUrl } = service;
  const home = tempFolder();
  writeFileSync(
    join(home, 'auth.json'),
    JSON.stringify({ tokens: { access_token: secret, account_id: 'acc-of-nobody' } }),
  );
  const services = {
    clock: systemClock,
    outside: emptyMachine(home, { TAMSEL_CHAT_GPT: baseUrl, TAMSEL_OPEN_AI_API: baseUrl }),
    accounts: { apiKey: async () => secret },
    engines: { has: () => false },
    sync: { renewals: { once: (_: unknown, renew: () => Promise<boolean>) => renew() } },
  } as unknown as Services;
  const mute = vi.fn();
  const engine =
    door === 'plan'
      ? codexLive(services, anAccount({ provider: 'codex', auth: 'cli', home }), mute)
      : gptLive(services, anAccount({ baseUrl: `${baseUrl}/v1` }), mute);
  const told: unknown[][] = [];
  const events = new Proxy({} as VoiceEvents, {
    get: (_, name: string) => (name === 'then' ? undefined : (...facts: unknown[]) => void told.push([name, ...facts])),
  });
  const open = () => engine({ instructions: 'I am Mara.' }, events, 'my offer');
  return {
    service,
    told,
    mute,
    open,
    /** Since the last look, without signs of life. */
    heard: () => told.splice(0).filter(([name]) => name !== 'heardPartial' && name !== 'answerDelta'),
    /** An open voice whose control line stands, under a clock of its own. */
    async running() {
      const { session } = await open();
      await vi.waitFor(() => expect(service.calls[0]?.lines.size).toBe(1));
      useFakeTimers();
      return session;
    },
  };
}

test.each([
  ['plan', 'cove', 'session.context.append'],
  ['key', 'marin', 'session.commentary.append'],
] as const)('%s: a call is made for the device, steered, and ended at the provider', async (door, voice, speaks) => {
  const { service, told, open } = await caller(door);
  const { session, answer } = await open();
  expect(answer).toBe('v=0\r\ns=answer to my offer\r\n');
  session.tell('Dinner is ready.');
  await vi.waitFor(() => expect(service.calls[0]?.messages).toMatchObject([{ type: speaks }]));
  service.tell({ type: 'session.input_transcript.delta', delta: 'Thanks.' });
  await vi.waitFor(() => expect(told).toContainEqual(['heardPartial', 'Thanks.']));
  session.close();
  session.close();
  await vi.waitFor(() => expect(service.calls[0]?.messages.at(-1)).toEqual({ type: 'session.close' }));
  expect(told.filter(([name]) => name === 'closed')).toEqual([['closed', undefined]]);
  expect(service.calls[0]).toMatchObject({
    headers: { authorization: `Bearer ${secret}` },
    body: { session: { instructions: 'I am Mara.', audio: { output: { voice } } } },
  });
});

test.each([
  ['plan', 401, 'The ChatGPT login for calls needs a fresh sign-in in Codex.'],
  ['plan', 429, 'The ChatGPT plan has no voice time left right now.'],
  ['key', 403, 'The OpenAI API key was refused for GPT-Live.'],
  ['key', 500, "GPT-Live didn't connect: broken by [redacted]"],
] as const)('%s: a refusal with %i says what to do, and shows no secret', async (door, status, text) => {
  const { service, open } = await caller(door);
  service.refuses = { status, error: `broken by ${secret}` };
  await expect(open()).rejects.toThrow(text);
});

test('a control line that breaks is opened anew', async () => {
  const { service, told, open } = await caller('key');
  const { session } = await open();
  await vi.waitFor(() => expect(service.calls[0]?.lines.size).toBe(1));
  const [broken] = service.calls[0]!.lines;
  broken?.terminate();
  await vi.waitFor(() => expect([...service.calls[0]!.lines].filter((line) => line !== broken)).toHaveLength(1));
  session.inform('Ben works.');
  await vi.waitFor(() => expect(service.calls[0]?.messages).toMatchObject([{ content: 'Ben works.' }]));
  expect(told).toEqual([]);
});

test('a control line that was hard to open once is opened anew when it breaks an hour later', async () => {
  const { service, running, told } = await caller('key');
  await running();
  const { lines } = service.calls[0]!;
  const breakLine = async () => {
    const [broken] = lines;
    broken?.terminate();
    await vi.waitFor(() => expect([...lines].filter((line) => line !== broken)).toHaveLength(1), 10_000);
  };
  for (let time = 1; time < 5; time++) await breakLine();
  vi.advanceTimersByTime(3_600_000);
  await breakLine();
  expect(told).toEqual([]);
});

test('without events for turns, a pause ends an answer, and the record has what was heard of one that was cut', async () => {
  const { running, heard, mute } = await caller('key');
  const session = await running();
  const person = (delta: string) => session.feed?.({ type: 'session.input_transcript.delta', delta });
  const voice = (delta: string) => session.feed?.({ type: 'session.output_transcript.delta', delta });
  person('When do ');
  person('we meet?');
  voice('At nine.');
  vi.advanceTimersByTime(2000);
  expect(heard()).toEqual([
    ['speechStarted'],
    ['speechStopped'],
    ['heard', 'When do we meet?'],
    ['answerStarted'],
    ['said', 'At nine.', {}],
    ['answerDone'],
  ]);

  voice('By the way, ');
  session.interrupt();
  voice('there is more.');
  person('Stop');
  vi.advanceTimersByTime(3000);
  expect(heard()).toEqual([
    ['answerStarted'],
    ['said', 'By the way, there is more.', { heardChars: 12, unasked: true }],
    ['answerDone'],
    ['speechStarted'],
    ['speechStopped'],
    ['heard', 'Stop'],
  ]);
  expect(mute.mock.calls).toEqual([[true], [false]]);
});

test('with events for turns, nothing is told twice, whichever way it comes', async () => {
  const { running, heard } = await caller('plan');
  const session = await running();
  const script = [
    { type: 'tamsel.speech_started' },
    { type: 'turn.created', turn: { role: 'user' } },
    { type: 'input_transcript.delta', delta: 'book a tabel', event_id: 'e1' },
    { type: 'input_transcript.delta', delta: 'book a tabel', event_id: 'e1' },
    { type: 'tamsel.speech_stopped' },
    { type: 'turn.done', turn: { role: 'user', transcript: 'Book a table.' } },
    { type: 'delegation.created', item: { id: 'd0', target: 'server', content: 'not for us' } },
    { type: 'delegation.created', item: { id: 'd1', content: [] } },
    { type: 'turn.created', turn: { role: 'assistant' } },
    { type: 'output_transcript.delta', delta: 'I will.' },
    { type: 'output_audio.done' },
    { type: 'turn.done', turn: { role: 'assistant', transcript: 'I will.' } },
    { type: 'error', error: { message: `Bad ${secret}` } },
    { type: 'session.closed', reason: 'expired' },
    { type: 'turn.created', turn: { role: 'assistant' } },
  ];
  for (const event of script) session.feed?.(event);
  expect(heard()).toEqual([
    ['speechStarted'],
    ['speechStopped'],
    ['heard', 'Book a table.'],
    ['delegated', 'Book a table.', 'now'],
    ['answerStarted'],
    ['said', 'I will.', {}],
    ['answerDone'],
    ['error', 'Bad [redacted]'],
    ['closed', 'The voice service ended the call after its longest time.'],
  ]);
});

test("at a call's end the voice falls silent and waits for the person's last words", async () => {
  const { running, heard, mute } = await caller('key');
  const session = await running();
  session.feed?.({ type: 'session.output_transcript.delta', delta: 'Shall I' });
  const drained = vi.fn();
  void session.drain?.(2500)?.then(drained);
  session.feed?.({ type: 'session.input_transcript.delta', delta: 'Yes, please' });
  await vi.advanceTimersByTimeAsync(2400);
  expect([drained.mock.calls.length, mute.mock.calls]).toEqual([0, [[true]]]);
  await vi.advanceTimersByTimeAsync(100);
  expect(drained).toHaveBeenCalled();
  expect(heard().at(-1)).toEqual(['heard', 'Yes, please']);
});
