import { setFields } from '../../../../common/columns.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { takeoverCandidates } from '../../../../common/org/top-manager.ts';
import { origins } from '../../../../common/origin.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Task } from '../../../../common/records/task.ts';
import { addFact } from '../../../../common/tasks/facts.ts';
import { waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { guarded } from '../../../storage/log/log.ts';
import { wakeOrNotify } from '../wake-or-notify.ts';
import { giveTask } from './give-task.ts';

/** The open work of an archived agent goes to a manager, or waits for the person when there is none. */
export function handOverFromArchived(services: Services, agentId: string): void {
  const agent = services.org.get(agentId);
  if (agent?.archivedAt === undefined) return;
  const held = services.tasks.repo.openFor(agentId);
  const successor = held.length > 0 ? successorOf(services, agent) : undefined;
  const fact = `Taken over from ${agent.name} (archived).`;
  for (const task of held) {
    const handOver = () => {
      services.wakes.cancel(agentId, { taskId: task.id });
      // Its own face and voice are nobody else's work.
      if (task.origin?.label === origins.face.label)
        services.tasks.finish(
          task.id,
          { status: 'dropped', summary: `${agent.name} was archived.`, quiet: true },
          systemId,
        );
      else if (successor) giveTask(services, task.id, { kind: 'agent', id: successor.id }, systemId, { fact });
      else parkForPerson(services, task, agent.name);
    };
    guarded(services.log, 'task handover failed', handOver, { taskId: task.id, agentId });
  }
}

function successorOf({ org }: Services, agent: Agent): Agent | undefined {
  return org.managers(agent.id)[0] ?? takeoverCandidates(org.list(), agent.spaceId, agent.id)[0];
}

function parkForPerson(services: Services, task: Task, formerName: string): void {
  const why = `Owner archived: ${formerName}`;
  if (waitsOnMember(task, humanId) && task.waitingOn?.why === why) return;
  const parked = services.tasks.mutate(task.id, (draft, now) => {
    setFields(draft, { status: 'waiting', waitingOn: { on: 'who', who: humanId, why, since: now } });
    addFact(draft.ledger, `${formerName} was archived; no manager could take this over.`);
  });
  services.tasks.emit(parked);
  wakeOrNotify(services, humanId, { kind: 'blocker', title: cutText(task.title, 80), body: why, taskId: task.id });
}
