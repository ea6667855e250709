import { expect, test, vi } from 'vitest';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { FakeEngine } from '../../engines/fake/fake-engine.ts';
import { callVoiceText } from './call-voice-text.ts';
import { anywhere, companyWithModels } from './helper-calls.test-support.ts';

const options = { purpose: 'chat', system: 'Be brief.', history: { lines: 2, chars: 8000 }, bound: anywhere };

test('a conversation moves on with its newest lines when its account fails', async () => {
  const { services, connect } = await companyWithModels();
  const [first, second] = [await connect('first', { free: true }), await connect('second', { free: true })];
  first.server.reply('A', 'B', 'C', { status: 401 });
  second.server.reply('D');
  const chat = callVoiceText(services)(options);
  const onRestart = vi.fn();
  const answers = await Promise.all(['one', 'two', 'three', 'four'].map((input) => chat.say({ input, onRestart })));
  expect(answers.map(({ text }) => text).join('')).toBe('ABCD');
  expect(second.server.requests[0]?.input).toMatch(
    /^Earlier in this conversation, in order:\s+two\s+I answered: B\s+three/,
  );
  expect(onRestart).toHaveBeenCalledOnce();
  chat.close();
  await expect(chat.say({ input: 'five' })).rejects.toThrow('This call voice is closed.');
});

test('an open conversation stops paying once paid use is off', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  const { server } = await connect('paid');
  allowPaid(true);
  const chat = callVoiceText(services)(options);
  await chat.say({ input: 'one' });
  allowPaid(false);
  await expect(chat.say({ input: 'two' })).rejects.toThrow();
  expect([server.requests.length, services.spend.list().length]).toEqual([1, 1]);
});

test('a kept session gets only the new line, is booked by what its sum grew, and is made anew when it has ended', async () => {
  const { services, connect, allowPaid } = await companyWithModels();
  await connect('paid');
  allowPaid(true);
  const done = (ref: string, costUsd: number): EngineResult => {
    return {
      stop: 'done',
      text: 'Yes',
      session: { ref, generation: 1 },
      usage: { inputTokens: 1, outputTokens: 1, costUsd },
    };
  };
  const results = [
    done('a', 1),
    done('a', 3),
    { stop: 'error', text: '', error: { code: 'conflict', message: 'Gone' } } as const,
    done('b', 4),
  ];
  const unload = vi.fn(async (_: unknown, _ref: string) => {});
  const engine = Object.assign(new FakeEngine(() => results.shift()!), { unload });
  vi.spyOn(services.engines, 'get').mockReturnValue(engine);
  const chat = callVoiceText(services)(options);
  for (const input of ['one', 'two', 'three']) await chat.say({ input });
  chat.close();
  expect(engine.turns.map(({ input, session }) => [input.length, session?.ref])).toEqual([
    [1, undefined],
    [1, 'a'],
    [1, 'a'],
    [6, undefined],
  ]);
  expect(
    services.spend
      .list()
      .map(({ amount }) => amount)
      .sort(),
  ).toEqual([1, 2, 4]);
  expect(unload.mock.calls.map(([, ref]) => ref)).toEqual(['a', 'b']);
});

test('a line is answered though the model hangs as it warms up', async () => {
  const { services, connect } = await companyWithModels();
  await connect('free', { free: true });
  const answer = () => ({ stop: 'done', text: 'Yes' }) as const;
  const engine = Object.assign(new FakeEngine(answer), { keepOpen: () => new Promise<never>(() => {}) });
  vi.spyOn(services.engines, 'get').mockReturnValue(engine);
  const chat = callVoiceText(services)(options);
  useFakeTimers();
  chat.open();
  const said = chat.say({ input: 'Hello?', deadlineMs: 12_000 });
  await vi.advanceTimersByTimeAsync(5000);
  expect((await said).text).toBe('Yes');
});
