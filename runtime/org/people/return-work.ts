import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { openStatuses } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { giveTask, returnTask } from '../../tasks/work/giving/give-task.ts';

/** All that somebody who is gone still holds. Gives how many tasks that were. */
export function returnWorkOf(services: Services, { personId }: { personId: string }): number {
  const handle = (task: Task) => handBack(services, personId, task);
  return eachFor(services, personId)('returning a task', heldTasks(services, personId), handle);
}

/** One item that fails is logged, and the others are still handled. Gives how many were. */
export function eachFor({ log }: Services, personId: string) {
  return <Item>(step: string, items: Item[], handle: (item: Item) => unknown): number =>
    items.filter((item) => guarded(log, `offboarding: ${step} failed`, () => [handle(item)], { personId })).length;
}

function heldTasks({ tasks, log }: Services, personId: string): Task[] {
  const list = () =>
    tasks.repo.list({ assigneeKind: 'human', assigneeId: personId, status: openStatuses, includeSteps: true });
  return guarded(log, 'offboarding: returning a task failed', list, { personId }) ?? [];
}

/**
 * What was given to a person is for people to decide: it is with whoever gave it again, or else with the owner, and no agent
 * takes it up by itself. What an agent had asked of them alone ends, and so does their own reminder: nobody else could answer it.
 */
function handBack(services: Services, personId: string, task: Task): void {
  if (returnTask(services, task, 'holderGone', personId)) return;
  // Whoever gives an agent's work to a person makes it a to-do to confirm.
  const isWork = !task.widget || (task.widget.type === 'confirm' && task.ledger.givers !== undefined);
  if (isWork) giveTask(services, task.id, { kind: 'human' }, personId, { back: 'holderGone' });
  else services.tasks.finish(task.id, { status: 'dropped', summary: 'Access removed' }, humanId);
}
