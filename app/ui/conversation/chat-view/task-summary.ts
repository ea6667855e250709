import { assigneeOf } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { authorName } from '../../data/organisation.ts';
import { attentionClock, humanTodos, taskRecords } from '../../data/tasks/task-store.ts';
import { taskChipStates, taskStateForPerson } from '../../tasks/chip/task-state-for-person.ts';

/** Who has the task, and where it stands. */
export function taskSummary(taskId: string): string | undefined {
  const task = taskRecords.get(taskId);
  if (!task) return undefined;
  const state = taskStateForPerson(task, humanTodos.value, attentionClock.value);
  return presentTexts([task.assigneeKind !== 'team' && authorName(assigneeOf(task)), taskChipStates[state]]).join(
    ' · ',
  );
}
