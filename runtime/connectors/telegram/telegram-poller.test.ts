import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { TelegramError } from './api/telegram-error.ts';
import { TelegramPoller } from './telegram-poller.ts';

const unreachable = () => new TelegramError('network', 'no route');

/** Lets the poller run against these answers, and gives what it waited for. It stops when they are used up. */
async function poll(answers: (Error | number[])[], offset?: number, onUpdates = vi.fn()) {
  const waits: number[] = [];
  const states: string[] = [];
  const offsets: number[] = [];
  const asked: object[] = [];
  const poller = new TelegramPoller({
    api: {
      async getUpdates(_token, request) {
        asked.push(request);
        const answer = answers.shift();
        if (answers.length === 0) poller.stop();
        if (answer instanceof Error) throw answer;
        return (answer ?? []).map((id) => ({ id }));
      },
    },
    token: '1:secret',
    offset,
    clock: new ManualClock(),
    log: memoryLog(),
    sleep: async (ms) => void waits.push(ms),
    onUpdates,
    onOffset: (next) => void offsets.push(next),
    onState: ({ error = 'connected' }) => void states.push(error),
  });
  poller.start();
  await poller.done();
  return { waits, states, offsets, asked, onUpdates };
}

test('failures wait longer each time, as long as Telegram asks, and no more after a success', async () => {
  const slower = new TelegramError('rate_limited', '', { retryAfterMs: 12_000 });
  const { waits, states } = await poll([...Array.from({ length: 7 }, unreachable), [5], slower, [6], []], 1);
  expect(waits).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 12_000]);
  expect(states.slice(6)).toEqual([
    'Telegram is not reachable. Retrying.',
    'connected',
    'Telegram asked to slow down. Retrying.',
    'connected',
  ]);
});

test('a new bot skips what was written before, and an empty answer that came at once does not spin', async () => {
  const { asked, offsets, waits, onUpdates } = await poll([[8, 9], [], [10], []]);
  expect(asked.slice(0, 3)).toMatchObject([{ offset: -1, timeout: 0 }, { offset: 10, timeout: 50 }, { offset: 10 }]);
  expect([offsets, waits, onUpdates.mock.calls]).toEqual([[10, 11], [1000], [[[{ id: 10 }]]]]);
});

test('a rejected token ends it', async () => {
  const { states, waits } = await poll([new TelegramError('unauthorized', ''), [1], []]);
  expect([states, waits]).toEqual([['Telegram rejected the bot token. Connect again with a new token.'], []]);
});

test('what cannot be stored now is asked for again; what no try would take is passed over', async () => {
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' });
  const onUpdates = vi.fn().mockRejectedValueOnce(full).mockRejectedValueOnce(new Error('odd'));
  const { offsets, asked, states } = await poll([[5], [5], [6], []], 5, onUpdates);
  expect([asked.slice(0, 3), offsets]).toMatchObject([
    [{ offset: 5 }, { offset: 5 }, { offset: 6 }],
    [6, 7],
  ]);
  expect(states[1]).toBe('The disk is full. Free some space, then new messages come in.');
});
