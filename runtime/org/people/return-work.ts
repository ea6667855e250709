import { humanId, isPersonId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { giversOf } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { notifyOfEnd } from '../../tasks/work/giving/owner-change.ts';
import { returnTask } from '../../tasks/work/giving/return-task.ts';
import { memberDisplayName } from '../member-names.ts';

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
    tasks.list({
      assigneeKind: 'human',
      assigneeId: personId,
      status: ['open', 'waiting'],
      includeSteps: true,
      limit: 1000,
    });
  return guarded(log, 'offboarding: returning a task failed', list, { personId }) ?? [];
}

/**
 * Work goes back to the team, and a question that somebody had passed on to them, to whoever did. What an agent had asked of
 * them alone ends, and so does their own reminder: nobody else could answer it.
 */
function handBack(services: Services, personId: string, task: Task): void {
  const { tasks, log } = services;
  // Whoever gives an agent's work to a person makes it a to-do to confirm.
  const isWork = !task.widget || (task.widget.type === 'confirm' && task.ledger.givers !== undefined);
  if (isWork) {
    const [giver = ''] = giversOf(task);
    const give = async () => {
      await tasks.give(task.id, 'team', humanId);
      // The owner hears of all of it at once.
      if (isPersonId(giver) && giver !== personId)
        notifyOfEnd(services, giver, task, 'holderGone', memberDisplayName(services, personId), 'The team has it now');
    };
    void guardedAsync(log, 'offboarding: giving a task on failed', give, { personId, taskId: task.id });
  } else if (!returnTask(services, task, 'holderGone', personId)) {
    tasks.finish(task.id, { status: 'dropped', summary: 'Access removed' }, humanId);
  }
}
