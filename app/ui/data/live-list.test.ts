import { expect, onTestFinished, test, vi } from 'vitest';
import type { SessionInfo } from '../../../common/records/session-info.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { session } from '../foundation/link/session.ts';
import { liveList } from './live-list.ts';

test('a held list loads once it may, follows events, and reads once more for all that overtook a load', async () => {
  const calls: { resolve(items: unknown): void; reject(error: Error): void }[] = [];
  vi.spyOn(rpc, 'call').mockImplementation(
    () => new Promise<never>((resolve, reject) => calls.push({ resolve, reject })),
  );
  onTestFinished(() => {
    session.value = null;
    vi.restoreAllMocks();
  });
  const list = liveList({ method: 'schedules.list', upsert: ['schedule.upserted'], remove: ['schedule.removed'] });
  const push = (event: string, id: string) => rpc.receiveFrame({ event, data: { id } });
  const ids = () => list.items.value.map(({ id }) => id);

  const letGo = list.hold();
  expect(calls).toHaveLength(0);
  session.value = { allowedMethods: ['schedules.list'], insecure: [] as string[] } as SessionInfo;
  for (const id of ['a', 'b', 'a']) push('schedule.upserted', id);
  expect(ids()).toEqual(['a', 'b']);
  calls[0]!.reject(new Error('Out of order.'));
  await expect.poll(() => calls).toHaveLength(2);
  expect([ids(), list.error.value, list.loaded.value]).toEqual([['a', 'b'], 'Out of order.', false]);

  calls[1]!.resolve([{ id: 'b' }, { id: 'c' }]);
  await expect.poll(() => list.error.value).toBeNull();
  push('schedule.removed', 'b');
  letGo();
  push('schedule.removed', 'c');
  expect([ids(), calls.length]).toEqual([['c'], 2]);
});
