import { setFields } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Timing } from '../../../common/methods/task-fields.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { nextTodoRepeat } from '../../../common/schedules/next-fire.ts';
import type { ScheduleSpec } from '../../../common/schedules/schedule-spec.ts';
import { recordChange } from '../../../common/tasks/changes.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { comesAgain, todoRepeatSpec } from '../../../common/tasks/todo-repeat.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';

export function isRepeating({ status, widget }: Task): boolean {
  return !isClosedStatus(status) && comesAgain(widget);
}

/** Counts a repeating to-do as done once more and moves it to its next time, which can be undone. Gives the count. */
export function countRepeat(services: Services, todo: Task, by: string): number {
  const now = services.clock.now();
  const count = (todo.ledger.doneCount ?? 0) + 1;
  const rule = todoRepeatSpec(todo.widget, todo.at ?? now, personZone(services));
  const at = rule ? nextTodoRepeat(rule, todo.at, now) : now + dayMs;
  const moved = services.tasks.mutate(todo.id, (task) => {
    task.ledger.doneCount = count;
    moveTodo(task, at, rule);
    recordChange(task, todo, by, 'finish', now);
  });
  services.tasks.emit(moved);
  return count;
}

/** To its next time, or to the same one in another zone: it stays the same to-do. Writes it in place. */
export function moveTodo(task: Task, at: number, rule?: ScheduleSpec): void {
  setFields(task, { at, minutes: task.minutes } satisfies Timing);
  if (comesAgain(task.widget))
    task.widget = { ...task.widget, at: new Date(at).toISOString(), ...(rule && { repeat: rule }) };
}

export function stopRepeating({ tasks }: Services, taskId: string, by: string): TaskView {
  const todo = tasks.require(taskId);
  if (todo.assigneeKind !== 'human' || !comesAgain(todo.widget)) {
    throw new OstrelError('bad_request', 'This to-do does not repeat.');
  }
  const summary = 'Stopped repeating';
  const evidence = [{ kind: 'note', label: summary }] as const;
  return tasks.finish(taskId, { status: 'done', summary, evidence: [...evidence], repeatsNoMore: true }, by);
}
