import { expect, test } from 'vitest';
import { sampleLine } from '../../../../tests/support/sample-line.ts';
import { ChatLines } from './chat-lines.ts';
import type { Line } from './line.ts';

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, n) => sampleLine(from + n));
const pending = (id: string, createdAt = 0) => sampleLine(0, { id, state: 'sending', createdAt });

function chatWithSlowReads() {
  const reads: ((page: Line[]) => void)[] = [];
  const chat = new ChatLines(() => new Promise((resolve) => reads.push(resolve)));
  const ids = () => chat.lines.value.map(({ id }) => id);
  const load = (page: Line[]) => {
    const loading = chat.loadLatest();
    reads.pop()!(page);
    return loading;
  };
  return { chat, reads, ids, load };
}

test('pending lines stand last, in the order sent, until their stored lines take their place', async () => {
  const { chat, ids, load } = chatWithSlowReads();
  await load(range(1, 2));
  for (const line of [pending('a', 1), pending('b', 2), sampleLine(3), pending('a', 1)]) chat.put(line);
  expect(ids()).toEqual(['m1', 'm2', 'm3', 'a', 'b']);
  chat.put(sampleLine(5));
  chat.put(sampleLine(4, { id: 'a' }));
  expect(ids()).toEqual(['m1', 'm2', 'm3', 'a', 'm5', 'b']);
});

test('a read neither loses nor brings back what changed while it ran', async () => {
  const { chat, reads, ids } = chatWithSlowReads();
  chat.put(pending('unsent'));
  chat.put(pending('m3'));
  chat.put(pending('m5'));
  const loading = Promise.all([chat.loadLatest(), chat.loadLatest()]);
  chat.remove('m1');
  chat.remove('m5');
  chat.put(sampleLine(2, { body: 'edited' }));
  chat.put(sampleLine(4));
  expect(reads).toHaveLength(1);
  reads[0]!([...range(1, 3), sampleLine(5)]);
  await loading;
  expect(ids()).toEqual(['m2', 'm3', 'm4', 'm5', 'unsent']);
  expect(chat.lines.value[0]?.body).toBe('edited');
});

test.each([
  { loaded: 60, complete: false },
  { loaded: 59, complete: true },
])('after a page of $loaded lines, an older line comes in by itself: $complete', async ({ loaded, complete }) => {
  const { chat, ids, load } = chatWithSlowReads();
  await load(range(101, 100 + loaded));
  chat.put(sampleLine(7));
  expect([chat.complete.value, ids().includes('m7')]).toEqual([complete, complete]);
});

test('an older page that no longer joins the lines is dropped', async () => {
  const { chat, reads, ids, load } = chatWithSlowReads();
  await load(range(101, 160));
  const older = chat.loadOlder();
  await load(range(301, 360));
  reads.pop()!(range(41, 100));
  expect(await older).toBe(0);
  expect(ids()[0]).toBe('m301');
});
