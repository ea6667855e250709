import { expect, test } from 'vitest';
import type { Task } from '../../../common/records/task.ts';
import { sampleTask } from '../../../tests/support/sample-task.ts';
import { checkTodoWidget, markRungWhenPast } from './timer-todos.ts';

const now = Date.parse('2026-03-02T09:00Z');
const tz = 'Europe/Berlin';

test('a timer gets its fixed time and its repeat rule', () => {
  const timer = { type: 'timer', label: 'Tea', duration: 'PT30M', repeat: 'weekdays', todo: true };
  const { widget, at } = checkTodoWidget(timer, now, 'ag_ada00001', tz);
  expect(at).toBe(now + 1_800_000);
  expect(widget).toMatchObject({
    at: '2026-03-02T09:30:00.000Z',
    repeat: { times: ['10:30'], days: [1, 2, 3, 4, 5], tz },
  });
  expect(widget).not.toHaveProperty('todo');
});

test.each<[Record<string, unknown>, number | string]>([
  [{ duration: '1h30m' }, 90],
  [{ duration: '90' }, 1.5],
  [{ duration: '45s' }, 0.75],
  [{ duration: '20 Minuten' }, 20],
  [{ duration: '2,5 std' }, 150],
  [{ seconds: 30 }, 0.5],
  [{ at: 'in 1h30m' }, 90],
  [{ at: '20 Minuten' }, 20],
  [{ at: 'tomorrow 9:00' }, 23 * 60],
  [{ at: '17' }, '"at" unreadable'],
  [{ at: 'soon' }, '"at" unreadable'],
  [{ duration: 'soon' }, '"duration" unreadable'],
  [{ at: '9:00', repeat: 'monthly' }, '"repeat" must be one of daily|weekdays|weekly'],
])('a timer with %j rings, or is refused: %s', (time, expected) => {
  const read = () => checkTodoWidget({ type: 'timer', label: 'Tea', ...time }, now, 'ag_ada00001', tz).at;
  if (typeof expected === 'string') expect(read).toThrow(expected);
  else expect(read()).toBe(now + expected * 60_000);
});

test('an agent’s widget must be a sound ask; the person’s passes as it is', () => {
  const check = (widget: Record<string, unknown>, author = 'ag_ada00001') => checkTodoWidget(widget, now, author, tz);
  expect(() => check({ type: 'choice' })).toThrow(/^Invalid choice widget: .+\. Its shape: choice\{/);
  expect(() => check({ type: 'callout', text: 'Hi' })).toThrow('A to-do needs an ask widget, not "callout".');
  for (const at of ['some day', 1e300]) {
    expect(check({ type: 'timer', at }, 'human')).toEqual({ widget: { type: 'timer', at } });
  }
});

test.each<[Partial<Task>, number | undefined, number | undefined]>([
  [{ at: now - 61_000 }, undefined, now],
  [{ at: now - 60_000 }, undefined, undefined],
  [{ at: now - 61_000 }, now - 61_000, undefined],
  [{ at: now - 61_000, assigneeId: 'ag_ada00001' }, undefined, undefined],
  [{ at: now - 61_000, ledger: { ringedAt: now + 5 } }, 1, now + 5],
])('%j, before at %s, is marked as rung at %s', (fields, before, ringedAt) => {
  const task = sampleTask('t', fields);
  markRungWhenPast(task, sampleTask('t', { at: before }), now);
  expect(task.ledger.ringedAt).toBe(ringedAt);
});
