import { humanId, systemId } from '../../../../common/ids.ts';
import { takeoverCandidates } from '../../../../common/org/top-manager.ts';
import { origins } from '../../../../common/origin.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Task } from '../../../../common/records/task.ts';
import { addFact } from '../../../../common/tasks/facts.ts';
import { waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { giveTask } from './give-task.ts';
import { parkForPerson } from './passed-round.ts';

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
      else leaveToPerson(services, task, agent.name);
    };
    guarded(services.log, 'task handover failed', handOver, { taskId: task.id, agentId });
  }
}

function successorOf(services: Services, agent: Agent): Agent | undefined {
  return services.org.managers(agent.id)[0] ?? takeoverCandidates(ownAgents(services), agent.spaceId, agent.id)[0];
}

function leaveToPerson(services: Services, task: Task, formerName: string): void {
  const why = `Owner archived: ${formerName}`;
  if (waitsOnMember(task, humanId) && task.waitingOn?.why === why) return;
  const fact = `${formerName} was archived; no manager could take this over.`;
  services.tasks.emit(parkForPerson(services, task, why, ({ ledger }) => addFact(ledger, fact)));
}
