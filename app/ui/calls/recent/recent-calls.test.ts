import { expect, it, onTestFinished, vi } from 'vitest';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import { missedCallsTag } from '../../../../common/notices.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { dayTitle, recentByDay } from './calls-by-day.ts';
import { followRecentCalls, recentCallList, unseenMissedCount } from './recent-calls.ts';

const now = Date.UTC(2026, 2, 3, 0, 1);
const minute = 60_000;
const call = (chat: string, startedAt: number, more: Partial<RecentCall> = {}): RecentCall => ({
  callId: `${chat}${startedAt}`,
  conversationId: chat,
  title: chat,
  startedAt,
  endedAt: startedAt + 1000,
  state: 'ended',
  agents: ['Ava'],
  itemId: 'row',
  ...more,
});

it('lists each chat once, where a call runs first', () => {
  const missed = { endedAt: undefined, ring: { why: 'The van is late', until: now - 3 * minute } };
  const calls = [
    call('Ava', now - 2 * minute),
    call('Ben', now - 60 * minute, { endedAt: undefined }),
    call('Ben', now - 90 * minute),
    call('Cleo', now - 4 * minute, missed),
    call('Dan', now - 5 * minute, { endedAt: undefined, lost: true }),
  ];
  const days = recentByDay(calls, () => undefined, now, { title: (id) => `Call with ${id}`, seenAt: now - 5 * minute });
  expect(days.map(({ title, entries }) => [title, ...entries.map((entry) => entry.conversationId)])).toEqual([
    ['Today', 'Ben'],
    ['Yesterday', 'Ava', 'Cleo', 'Dan'],
  ]);
  expect(days[0]?.entries[0]).toMatchObject({ count: 2, state: 'running' });
  expect(days[1]?.entries.map(({ unseen }) => unseen)).toEqual([false, true, false]);
  expect(days[1]?.entries[2]).toMatchObject({ state: 'ended', line: expect.stringMatching(/^Connection lost/) });
  expect(days[1]?.entries[1]).toMatchObject({ state: 'missed', reason: 'The van is late' });
  expect(dayTitle(now - 3 * 24 * 60 * minute, now)).toBe('Saturday');
});

it('counts a missed call as soon as this PC has heard of it', async () => {
  const missed = call('Ava', Date.now() + minute, { ring: { until: 0 } });
  const ask = vi.spyOn(rpc, 'call').mockResolvedValue({ calls: [] });
  onTestFinished(() => ask.mockRestore());
  followRecentCalls();
  await expect.poll(() => recentCallList.value).toEqual([]);
  ask.mockResolvedValue({ calls: [missed] });
  rpc.receiveFrame({ event: 'notify', data: { kind: 'important', tag: missedCallsTag } });
  await expect.poll(() => unseenMissedCount.value).toBe(1);
});
