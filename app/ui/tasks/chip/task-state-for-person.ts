import { humanId } from '../../../../common/ids.ts';
import { attentionOf, type Moment } from '../../../../common/tasks/attention.ts';
import { isClosedStatus, isPaused, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { takesPart } from '../../data/taking-part.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';

export const taskChipStates = {
  working: 'Working',
  'needs-you': 'Needs you',
  paused: 'Paused',
  waiting: 'Waiting',
  open: 'Open',
  done: 'Done',
  dropped: 'Dropped',
};

export function taskStateForPerson(
  task: TaskRecord,
  todos: readonly TaskRecord[],
  moment: Moment,
): keyof typeof taskChipStates {
  if (isClosedStatus(task.status)) return task.status;
  if (task.running) return 'working';
  if (isPaused(task)) return 'paused';
  const isDue = (todo: TaskRecord) =>
    [todo.id, todo.parentId].includes(task.id) && attentionOf(todo, moment) === 'needs';
  return (takesPart(task) && waitsOnMember(task, humanId)) || todos.some(isDue) ? 'needs-you' : task.status;
}
