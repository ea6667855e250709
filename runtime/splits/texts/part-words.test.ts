import { expect, test } from 'vitest';
import type { RunItem } from '../../../common/records/run.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import type { Services } from '../../services.ts';
import { type PartLine, pickLines, shortForm } from './part-words.ts';
import { SplitRelay } from './split-relay.ts';

test.each([
  ['I read **the** `page`.  It is old. More.', 'I read the page. It is old'],
  ['Is it old? No', 'Is it old? No'],
  [`${'a'.repeat(100)}. Second.`, 'a'.repeat(100)],
  ['v1.2 runs', 'v1.2 runs'],
  ['x'.repeat(300), `${'x'.repeat(199)}…`],
  ['<chat to="ch_1">Hello.</chat>', ''],
  ['Sent. <chat to="ch_1">Hello.</chat>', 'Sent'],
])('%s in short', (said, short) => {
  expect(shortForm(said)).toBe(short);
});

test('of what parts said, every one gets a line before any gets two', () => {
  const line = (idx: number, at: number, text = 'word'): PartLine => ({
    splitId: `${idx}`,
    groupId: 'g',
    idx,
    title: 'T',
    text,
    at,
    seq: at,
  });
  const lines = [line(1, 1), line(1, 5), line(1, 6), line(2, 2), line(3, 3, 'x'.repeat(190))];
  const times = (budget: number, perPart: number) => pickLines(lines, budget, perPart).shown.map(({ at }) => at);
  expect(times(1000, 1)).toEqual([2, 3, 6]);
  expect(times(60, 2)).toEqual([2, 5, 6]);
  expect(pickLines(lines, 1000, 2)).toMatchObject({ left: 1 });
});

test('a part hears what the others said, after a pause, and never itself', async () => {
  const clock = new ManualClock();
  const timers = new ManualTimers(clock);
  const told: string[] = [];
  const turn = (idx: number) => ({
    agentId: 'a',
    runId: `r${idx}`,
    startedAt: 0,
    split: { id: `p${idx}`, groupId: 'g', idx, title: `Part ${idx}`, of: 3 },
  });
  let seq = 0;
  let running = [turn(1), turn(2), turn(3)];
  const turns = {
    activity: () => running,
    tell: async (_: string, runId: string, text: string) =>
      void told.push(`${runId} ${text.split('\n').slice(1).join('|')}`),
  };
  const relay = new SplitRelay({ turns, clock, log: memoryLog() } as unknown as Services, timers);
  const say = (idx: number, text: string) =>
    relay.onItem({
      id: '',
      runId: `r${idx}`,
      seq: ++seq,
      kind: 'note',
      name: 'Update',
      data: { text },
      effectStatus: 'none',
      createdAt: clock.now(),
    } satisfies RunItem);

  say(1, 'Found it');
  say(9, 'Nobody knows me');
  await timers.pass(9_999);
  expect(told).toEqual([]);
  await timers.pass(1);
  expect(told.splice(0)).toEqual(['r2 - #1 “Part 1”: Found it', 'r3 - #1 “Part 1”: Found it']);

  say(2, 'Old');
  say(2, 'New');
  await timers.pass(59_999);
  expect(told).toEqual([]);
  await timers.pass(1);
  expect(told.splice(0)).toEqual(['r1 - #2 “Part 2”: New', 'r3 - #2 “Part 2”: New']);

  say(1, 'Anybody?');
  running = [];
  await timers.pass(60_000);
  expect(told).toEqual([]);
});
