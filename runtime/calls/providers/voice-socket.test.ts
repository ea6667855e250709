import { expect, onTestFinished, test, vi } from 'vitest';
import { systemClock } from '../../../common/time/clock.ts';
import { LiveVoice } from '../../../fakes/live-voice/live-voice.ts';
import { emptyMachine } from '../../../tests/support/empty-machine.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { VoiceEvents } from '../voices/voice-engine.ts';
import { geminiLive } from './gemini-live.ts';
import { gptRealtime } from './gpt-realtime.ts';

const config = { instructions: 'I am Mara.' };
const engines = { gptRealtime, geminiLive };

async function provider(baseUrl?: string) {
  const live = await LiveVoice.start();
  onTestFinished(() => live.close());
  const services = { clock: systemClock, outside: emptyMachine(tempFolder()) };
  const closed = vi.fn();
  const events = { closed, error: vi.fn() } as unknown as VoiceEvents;
  const access = {
    services,
    key: 'made-up',
    baseUrl: baseUrl ?? `${live.baseUrl}/v1`,
    openingMs: 200,
    model: 'm',
    play() {},
  };
  return {
    live,
    closed,
    open: (name: keyof typeof engines, signal?: AbortSignal) => engines[name](access, config, events, signal),
  };
}

test.each([
  [401, 'The realtime model refused the API key.'],
  [404, 'This realtime model is not available for the account.'],
  [429, 'The realtime model is rate limited right now.'],
  [500, 'The realtime model could not be reached.'],
])('a provider that answers %i: %s', async (status, text) => {
  const { live, open, closed } = await provider();
  live.refuses = status;
  await expect(open('gptRealtime')).rejects.toThrow(text);
  await expect(open('geminiLive')).rejects.toThrow(text);
  expect(closed).not.toHaveBeenCalled();
});

test('a call that ends while its voice opens leaves no connection behind', async () => {
  const { live, open } = await provider();
  const leave = new AbortController();
  const opening = open('geminiLive', leave.signal);
  leave.abort();
  await expect(opening).rejects.toThrow('The realtime session was cancelled.');
  await expect(open('geminiLive', leave.signal)).rejects.toThrow('The realtime session was cancelled.');
  await vi.waitFor(() => expect(live.callers.every(({ socket }) => socket.readyState === socket.CLOSED)).toBe(true));
});

test('a test reaches no real provider', async () => {
  const { open } = await provider('https://api.openai.com/v1');
  await expect(open('gptRealtime')).rejects.toThrow('The realtime model could not be reached.');
});

test.each(['gptRealtime', 'geminiLive'] as const)('%s: a socket that falls silent ends the voice', async (name) => {
  const { live, open, closed } = await provider();
  useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  await open(name);
  const pass = async (seconds: number) => {
    for (let at = 0; at < seconds; at += 3) {
      vi.advanceTimersByTime(3000);
      await new Promise((done) => setTimeout(done, 20));
    }
  };
  await pass(30);
  expect(closed).not.toHaveBeenCalled();
  live.callers[0]?.socket.pause();
  await pass(18);
  expect(closed.mock.calls).toEqual([['The realtime connection closed.']]);
});
