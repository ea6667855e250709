import { expect, test } from 'vitest';
import type { Task } from '../records/task.ts';
import { hourMs } from '../time/durations.ts';
import { attentionOf, momentAt, nextAttentionAt } from './attention.ts';

const now = Date.parse('2026-01-05T10:00:00+01:00');
const moment = momentAt(now, 'Europe/Berlin');
const todo = (fields: Partial<Task>) =>
  ({ kind: 'todo', status: 'open', assigneeKind: 'human', createdBy: 'ada', ...fields }) as Task;
const timer = (hours: number) => todo({ widget: { type: 'timer' }, at: now + hours * hourMs });

test.each([
  ['an agent’s ask', todo({}), 'needs'],
  ['the person’s own note', todo({ createdBy: 'human' }), 'now'],
  ['their own, overdue', todo({ createdBy: 'human', at: now - 1 }), 'needs'],
  ['an ask put off until their tomorrow', todo({ at: now + 14 * hourMs }), 'later'],
  ['an ask for tonight', todo({ at: now + 14 * hourMs - 1 }), 'needs'],
  ['a colleague’s', todo({ assigneeId: 'ben' }), undefined],
  ['a timer in 13 h', timer(13), 'later'],
  ['a timer in 11 h', timer(11), 'now'],
  ['a timer that is due', timer(0), 'needs'],
])('attention: %s', (_, task, attention) => {
  expect(attentionOf(task, moment)).toBe(attention);
});

test('it changes when a timer comes near, and else at midnight', () => {
  expect(nextAttentionAt([timer(13)], moment)).toBe(now + hourMs);
  expect(nextAttentionAt([todo({ at: now + 40 * hourMs })], moment)).toBe(now + 14 * hourMs);
});
