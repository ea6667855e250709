import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { findTodo, type TodoRef } from './block-todo.ts';

const maxSnoozeMs = 30 * dayMs;

/** `now` is for a caller that worked `at` out from the clock: a moment later, its "one minute" would be too short. */
export function snoozeTodo(services: Services, ref: TodoRef, at: number, now = services.clock.now()): TaskView {
  const todo = findTodo(services, ref);
  if (!todo) throwNotFound('To-do', typeof ref === 'string' ? { taskId: ref } : { ...ref });
  if (todo.assigneeKind !== 'human') throw new OstrelError('bad_request', 'Only to-dos can be snoozed.');
  if (isClosedStatus(todo.status)) throw new OstrelError('conflict', 'This to-do is already finished.');
  const inRange = at - now >= minuteMs && at - now <= maxSnoozeMs;
  if (!inRange) throw new OstrelError('bad_request', 'Snooze for at least a minute and at most 30 days.');
  return services.tasks.update(todo.id, { at }, humanId);
}
