import { expect, onTestFinished, test } from 'vitest';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { scheduleList } from '../../data/lists.ts';
import type { IncomingTask } from '../../data/tasks/task-records.ts';
import { putTasks } from '../../data/tasks/task-store.ts';
import { entriesIn, rangeOf } from './calendar-entries.ts';
import { monthGrid, monthStart } from './dates.ts';
import { agentRuns } from './day-items.ts';
import { dropStart, layoutLanes } from './grid-geometry.ts';
import { nextLines } from './next-lines.ts';

test('overlapping blocks share lanes, and one that starts at their end has the whole width', () => {
  const spans = [
    [60, 120],
    [90, 180],
    [150, 200],
    [200, 200],
    [215, 260],
    [260, 300],
  ];
  const laid = layoutLanes(spans.map(([start = 0, end = 0]) => ({ start, end })));
  expect(laid.map(({ lane, lanes }) => `${lane}/${lanes}`).join(' ')).toBe('0/2 1/2 0/2 0/2 1/2 0/1');
});

test('a dragged block snaps to the quarter hour and stays within its day', () => {
  expect([50, -5000, 5000].map((dy) => dropStart({ start: 607, end: 640 }, dy))).toEqual([675, 0, 1425]);
});

test('the next lines end at a gap of more than an hour', () => {
  const entries = [
    [13.5, 14],
    [8, 9],
    [10, 11],
    [11.5, 12],
  ].map(([from = 0, to = 0]) => ({ startAt: from * hourMs, endAt: to * hourMs }));
  expect(nextLines(entries, 9 * hourMs).map(({ startAt }) => startAt / hourMs)).toEqual([10, 11.5]);
});

test('what was done today stands in the calendar, answered questions do not', () => {
  const [at, dayMs] = [Date.UTC(2026, 2, 4, 12), 24 * hourMs];
  const widgets = { Paid: { type: 'confirm' }, Allowed: { type: 'choice' }, Signed: undefined };
  const done = Object.entries(widgets).map(([title, widget]) => ({
    id: title,
    title,
    widget,
    notes: '',
    kind: 'todo',
    status: 'done',
    assigneeKind: 'human',
    createdBy: 'vera',
    priority: 0,
    sort: 0,
    rev: 1,
    ledger: {},
    createdAt: at,
    updatedAt: at,
    completedAt: at,
  }));
  putTasks(done as IncomingTask[]);
  const shown = entriesIn({ from: at - dayMs / 2, to: at + dayMs / 2 }).map(({ task }) => task.title);
  expect(shown.sort()).toEqual(['Paid', 'Signed']);
});

test('of what agents do many times a day some runs are shown, the last with how it goes on, and no schedule is left out', () => {
  const date = '2026-03-04';
  const { from } = rangeOf(date);
  const every = (hours: number, n: number) => ({
    id: `s${n}`,
    ownerId: 'vera',
    kind: 'reminder',
    title: `Look ${n}`,
    spec: { everyMs: hours * hourMs },
    payload: {},
    active: true,
    nextAt: from + n,
  });
  scheduleList.items.value = [every(6, 0), ...Array.from({ length: 11 }, (_, n) => every(1, n + 1))] as Schedule[];
  onTestFinished(() => void (scheduleList.items.value = []));
  const titles = agentRuns(date).map(({ title }) => title);
  expect(titles.slice(0, 8)).toEqual([...Array(4).fill('Look 0'), ...Array(3).fill('Look 1'), 'Look 1 · every hour']);
  expect(titles.slice(-2)).toEqual(['Look 10 · every hour', 'Look 11 · every hour']);
});

test('a month is shown in whole weeks from Monday', () => {
  const grid = monthGrid(monthStart('2025-12-31', 3));
  expect([grid[0], grid.at(-1)]).toEqual(['2026-02-23', '2026-04-05']);
});
