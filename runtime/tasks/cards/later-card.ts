import type { TaskView } from '../../../common/records/task.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { snoozeTodo } from '../asks/snooze-todo.ts';
import { findCard, viewsOf } from './find-card.ts';

/** Puts a whole card off: its ask is snoozed, and its waits are followed up at `until`. */
export function laterCard(services: Services, ids: readonly string[], until: number, by: string): TaskView[] {
  const card = findCard(services, ids);
  for (const task of viewsOf(services, card.taskIds)) {
    if (task.id === card.askId && assigneeOf(task) === by) {
      snoozeTodo(services, task.id, until);
    } else if (task.status === 'waiting' && task.waitingOn) {
      const { followedUp: _, ...wait } = task.waitingOn;
      services.tasks.update(task.id, { waitingOn: { ...wait, until, later: true } }, by);
    }
  }
  return viewsOf(services, card.taskIds);
}
