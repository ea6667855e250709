import { humanId, isPersonId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Task } from '../../../common/records/task.ts';
import { giversOf } from '../../../common/tasks/task-state.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { notifyOfEnd } from '../../tasks/work/giving/owner-change.ts';
import { returnTask } from '../../tasks/work/giving/return-task.ts';
import { memberDisplayName } from '../member-names.ts';
import { canHaveReports } from '../reporting-lines.ts';
import { chatsOfPerson } from './people-store.ts';

/** How many of each were handed back. */
export type Offboarded = Record<'chats' | 'tasks' | 'reports', number>;

/** Takes a person out of the company's work. Whatever fails is logged, and the rest is still done. */
export function offboardPerson(services: Services, person: Person, at: number): Offboarded {
  const { db, chats, agents, people } = services;
  const personId = person.id;
  const forEach = eachFor(services, personId);

  const left = forEach('leaving a chat', [...chatsOfPerson(db, personId)], (chatId) =>
    chats.setMembers(chatId, { remove: [personId] }, humanId),
  );
  const returned = returnWorkOf(services, personId);

  const above = person.managerId;
  const managerId = above && above !== personId && canHaveReports(services, above) ? above : undefined;
  const reports = agents.list().filter((agent) => agent.managerId === personId);
  const movedAgents = forEach('moving an agent up', reports, ({ id }) => agents.update(id, { managerId }));
  const movedPeople = forEach('moving a person up', people.repo.reports(personId), (report) =>
    people.repo.save({ ...report, managerId, updatedAt: at }),
  );
  return { chats: left, tasks: returned, reports: movedAgents + movedPeople };
}

/** All that somebody who is gone still holds. Gives how many tasks that were. */
export function returnWorkOf(services: Services, personId: string): number {
  const handle = (task: Task) => handBack(services, personId, task);
  return eachFor(services, personId)('returning a task', heldTasks(services, personId), handle);
}

function eachFor({ log }: Services, personId: string) {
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
