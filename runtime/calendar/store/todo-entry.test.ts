import { expect, test } from 'vitest';
import { securityOrigin } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { todoEntry, todoMinutes } from './todo-entry.ts';

const zone = 'Europe/Berlin';
const ann = 'per_ann00000';
const at = Date.parse('2026-06-03T09:00:00+02:00');
const midnight = Date.parse('2026-06-03T00:00:00+02:00');
const done = { status: 'done', completedAt: at } as const;

/** [owner, hours it lasts, and what else stands out] */
test.each<[string, Partial<Task>, unknown[] | undefined]>([
  ['half an hour without a length', { at }, ['human', 0.5]],
  ['a minute at least', { at, minutes: 0 }, ['human', 1 / 60]],
  ['a day at most', { at, minutes: 2000 }, ['human', 24]],
  ['midnight without a length: the whole day', { at: midnight }, ['human', 24, 'all day']],
  ['the day the clocks go forward', { at: Date.parse('2026-03-29T00:00:00+01:00') }, ['human', 23, 'all day']],
  ['the day the clocks go back', { at: Date.parse('2026-10-25T00:00:00+02:00') }, ['human', 25, 'all day']],
  ['a day-only one that is done', { at: midnight, ...done }, ['human', 0.5, 'done']],
  ['a colleague’s', { at, assigneeKind: 'human', assigneeId: ann }, [ann, 0.5]],
  ['an agent’s open one', { at, assigneeId: '1.1.5' }, undefined],
  ['an agent’s done one', { minutes: 60, assigneeId: '1.1.5', ...done }, ['1.1.5', 1, 'done']],
  ['one without a time', {}, undefined],
  ['an answered security request', { ...done, assigneeKind: 'human', origin: securityOrigin }, undefined],
  ['a dropped one', { at, status: 'dropped' }, undefined],
  ['a quest', { at, kind: 'quest' }, undefined],
  ['one that nobody has yet', { at, assigneeKind: 'team' }, undefined],
])('%s', (_, fields, expected) => {
  const entry = todoEntry(sampleTask('t', fields), zone, 'human');
  const marks = [entry?.allDay && 'all day', entry?.state === 'done' && 'done'].filter(Boolean);
  expect(entry && [entry.ownerId, (entry.endAt - entry.startAt) / 3_600_000, ...marks]).toEqual(expected);
});

test('a whole day is stored without a length, so it stays a whole day', () => {
  const day = (date: string, end: string) => ({ startAt: Date.parse(date), endAt: Date.parse(end) });
  expect(todoMinutes(day('2026-10-25T00:00:00+02:00', '2026-10-26T00:00:00+01:00'), zone)).toBeUndefined();
  expect(todoMinutes(day('2026-06-03T09:00:00+02:00', '2026-06-03T09:00:20+02:00'), zone)).toBe(1);
  expect(todoMinutes(day('2026-06-03T09:00:00+02:00', '2026-06-06T09:00:00+02:00'), zone)).toBe(1440);
});
