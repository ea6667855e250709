import type { Task } from '../../../../common/records/task.ts';
import { comesAgain } from '../../../../common/tasks/todo-repeat.ts';

/** What a press on a repeating to-do says, so that it counts for the time that the person saw. */
export function doneCountOf(task: Task | undefined): number | undefined {
  return task && comesAgain(task.widget) ? (task.ledger.doneCount ?? 0) : undefined;
}
