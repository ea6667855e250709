import { expect, onTestFinished, test, vi } from 'vitest';
import { useFakeTimers } from '../../../../tests/support/fake-timers.ts';
import type { KeyValueStore } from '../../foundation/storage/idb-kv.ts';
import { Outbox } from './outbox.ts';
import type { Outcome } from './outbox-delivery.ts';

function outboxOn(store: KeyValueStore | null, key: (record: number) => string = String): Outbox<number> {
  return new Outbox({ prefix: 'n:', key, at: Number, valid: (value) => typeof value === 'number' }, store);
}

test('lists stored and new records oldest first, and works on when the store fails', async () => {
  const broken = () => Promise.reject(new Error('quota'));
  const outbox = outboxOn({ get: broken, set: broken, remove: broken, values: async () => [3, 'junk', 1, 2] });
  await outbox.put(2);
  await outbox.put(0);
  expect(await outbox.list()).toEqual([0, 1, 2, 3]);
});

test('what is written after the disk was full is sent, though a step of the store never ends', async () => {
  useFakeTimers();
  const never = () => new Promise<never>(() => {});
  const outbox = outboxOn({ get: never, set: never, remove: never, values: never });
  const sent: number[] = [];
  const delivery = outbox.delivery(async (record) => {
    sent.push(record);
    return 'sent';
  });
  for (const record of [1, 2]) void outbox.put(record).then(() => delivery.run());
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sent).toEqual([1, 2]);
});

test('a waiting record holds back the younger ones, and is tried at growing intervals', async () => {
  useFakeTimers({ now: 0 });
  const outbox = outboxOn(null);
  const outcomes: Outcome[] = ['refused', 'waiting', 'waiting', 'sent', 'waiting', 'sent'];
  const tried: string[] = [];
  const send = async (record: number) => {
    tried.push(`${record} at ${Date.now() / 1000}`);
    return outcomes.shift()!;
  };
  for (const record of [1, 2, 3]) await outbox.put(record);
  await outbox.delivery(send, { connected: () => true }).run();
  await vi.runAllTimersAsync();
  expect(tried).toEqual(['1 at 0', '2 at 0', '2 at 5', '2 at 15', '3 at 15', '3 at 20']);
  expect(await outbox.list()).toEqual([]);
});

test('a delivered record takes no newer one of another tab with it', async () => {
  const records = new Map<string, unknown>();
  const store: KeyValueStore = {
    get: async (key) => records.get(key),
    set: async (key, value) => records.set(key, value),
    remove: async (key) => records.delete(key),
    values: async () => [...records.values()],
  };
  const tab = () => outboxOn(store, () => 'draft');
  const [first, second] = [tab(), tab()];
  const sent: number[] = [];
  const delivery = first.delivery(async (record) => {
    if (sent.push(record) === 1) await second.put(2);
    return 'sent';
  });
  await first.put(1);
  await delivery.run();
  expect(await second.list()).toEqual([2]);
  await delivery.run();
  expect(await second.list()).toEqual([]);
});

test('a record put during a pass goes in the same pass', async () => {
  const outbox = outboxOn(null);
  const sent: number[] = [];
  const delivery = outbox.delivery(async (record) => {
    if (sent.push(record) === 1) await outbox.put(2).then(() => void delivery.run());
    return 'sent';
  });
  await outbox.put(1);
  await delivery.run();
  expect(sent).toEqual([1, 2]);
});

test('what found no room in the store is written once there is some', async () => {
  const records = new Map<string, unknown>();
  let isFull = true;
  const outbox = outboxOn({
    get: async (key) => records.get(key),
    set: async (key, value) => (isFull ? Promise.reject(new Error('quota')) : records.set(key, value)),
    remove: async (key) => records.delete(key),
    values: async () => [...records.values()],
  });
  await outbox.put(1);
  isFull = false;
  await outbox.writeAgain();
  expect([...records.values()]).toEqual([1]);
});

test('a page that dies while it forgets a record brings no older one of the store back', async () => {
  const browser = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => browser.get(name) ?? null,
    setItem: (name: string, value: string) => browser.set(name, value),
    removeItem: (name: string) => browser.delete(name),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const dying = () => new Promise<never>(() => {});
  const store = { get: dying, set: dying, remove: dying, values: async () => [1] };
  const draft = () => outboxOn(store, () => 'draft');
  void draft().put(2);
  void draft().remove('draft', 2);
  expect(browser.get('ot.unwritten.n:draft')).toBe('2');
});
