import { expect, test } from 'vitest';
import type { Task } from '../../../../common/records/task.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { countAttention, isDueLater, nextDueAt } from './attention.ts';

const now = new Date(2026, 0, 5, 10).getTime();
const todo = (fields: Partial<Task>) =>
  ({ kind: 'todo', status: 'open', assigneeKind: 'human', createdBy: 'ada', ...fields }) as Task;
const timer = (hours: number) => todo({ widget: { type: 'timer' }, at: now + hours * hourMs });

test.each([
  ['an agent’s ask', todo({}), 1, false],
  ['the person’s own note', todo({ createdBy: 'human' }), 0, false],
  ['their own, overdue', todo({ createdBy: 'human', at: now - 1 }), 1, false],
  ['one for tomorrow', todo({ at: now + 14 * hourMs }), 0, true],
  ['a colleague’s', todo({ assigneeId: 'ben' }), 0, false],
  ['a timer in 13 h', timer(13), 0, true],
  ['a timer in 11 h', timer(11), 0, false],
  ['a timer that is due', timer(0), 1, false],
])('attention: %s', (_, task, count, later) => {
  expect([countAttention([task], now), isDueLater(task, now)]).toEqual([count, later]);
});

test('the clock moves on when a timer comes near, and else at midnight', () => {
  expect(nextDueAt([timer(13)], now)).toBe(now + hourMs);
  expect(nextDueAt([todo({ at: now + 40 * hourMs })], now)).toBe(now + 14 * hourMs);
});
