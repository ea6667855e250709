import { dropUndefined, setFields } from '../../../../common/columns.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { successorOf } from '../../../../common/org/stand-ins.ts';
import { origins } from '../../../../common/origin.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { addFact } from '../../../../common/tasks/facts.ts';
import { agentOwnerOf, assigneeOf, waitsOnMember } from '../../../../common/tasks/task-state.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { leftBy, parkedFor } from '../../store/watched-work.ts';
import { giveTask, wentTo } from './give-task.ts';
import { leaveWork } from './leave-work.ts';
import { tellNewOwner } from './owner-change.ts';
import { parkForPerson } from './passed-round.ts';

/** Once the agent is stored as archived: its work must find nobody there. */
export function handOverLater(services: Services, { agentId }: { agentId: string }): void {
  services.db.afterCommit(() => handOverFromArchived(services, agentId));
}

/** The open work of an archived agent goes to a manager, or waits for the person when there is none. */
export function handOverFromArchived(services: Services, agentId: string): void {
  const agent = services.agents.get(agentId);
  if (agent?.archivedAt === undefined) return;
  const held = services.tasks.repo.openFor(agentId);
  const successor = held.length > 0 ? successorOf(ownAgents(services), agent) : undefined;
  const fact = `Taken over from ${agent.name} (archived).`;
  for (const task of held) {
    const handOver = () => {
      // Its own face and voice are nobody else's work.
      if (task.origin?.label === origins.face.label)
        services.tasks.finish(
          task.id,
          { status: 'dropped', summary: `${agent.name} was archived.`, quiet: true },
          systemId,
        );
      else if (successor)
        giveTask(services, task.id, { kind: 'agent', id: successor.id }, systemId, {
          fact,
          left: leftWith(task, agentId),
        });
      else {
        leaveWork(services, agentId, task);
        leaveToPerson(services, task, agent);
      }
    };
    guarded(services.log, 'task handover failed', handOver, { taskId: task.id, agentId });
  }
}

/** The work that went away with an agent's archiving comes back as it was, unless somebody has given it on since. */
export function giveBackToRestored(services: Services, { id: agentId, name }: Agent): void {
  for (const id of leftBy(services.db, agentId)) {
    const giveBack = () => {
      const held = services.tasks.require(id);
      const { ledger, assigneeId, assignedBy } = held;
      const { to = assigneeOf(held) } = ledger.left?.at(-1) ?? {};
      // Two PCs that were apart may each have found somebody for it.
      if (to !== assigneeOf(held) && assignedBy !== systemId) return;
      const { task, left } = takeUp(services, held, agentId);
      const fact = `Back with ${name} (restored).`;
      if (assigneeId !== agentId) giveTask(services, id, { kind: 'agent', id: agentId }, systemId, { fact, left });
      else tellOwner(services, task);
    };
    guarded(services.log, 'task not given back', giveBack, { taskId: id, agentId });
  }
}

/**
 * Of two PCs that were apart, one may have put the work before the person while it got an owner on the other one, who goes on
 * with it. Says whether it was so.
 */
export function takeUpParked(services: Services, held: Task): boolean {
  const owner = agentOwnerOf(held);
  if (!held.waitingOn?.why.startsWith(parkedFor) || !isLiveAgentId(services, owner)) return false;
  tellOwner(services, takeUp(services, held, owner).task);
  return true;
}

function tellOwner(services: Services, task: Task): void {
  services.tasks.emit(task);
  if (task.status === 'open') tellNewOwner(services, task, systemId);
}

/** As the agent had it, if it was among those who left it. `left`: who had it before. */
function takeUp({ tasks }: Services, { id, ledger: { left: all = [] } }: Task, agentId: string) {
  const place = all.findIndex(({ by }) => by === agentId);
  const left = place < 0 ? all : all.slice(0, place);
  const waitingOn = all[place]?.waitingOn;
  const task = tasks.mutate(id, (draft) => {
    if (draft.waitingOn?.why?.startsWith(parkedFor))
      setFields(draft, { status: waitingOn ? 'waiting' : 'open', waitingOn });
    setFields(draft.ledger, { left: wentTo(draft, left) });
  });
  return { task, left };
}

function leftWith({ ledger, waitingOn }: Task, agentId: string): NonNullable<TaskLedger['left']> {
  return [...(ledger.left ?? []).filter(({ by }) => by !== agentId), dropUndefined({ by: agentId, waitingOn })];
}

function leaveToPerson(services: Services, task: Task, { id, name: formerName }: Agent): void {
  const why = `${parkedFor}${formerName}`;
  if (waitsOnMember(task, humanId) && task.waitingOn?.why === why) return;
  const fact = `${formerName} was archived; no manager could take this over.`;
  services.tasks.emit(
    parkForPerson(services, task, why, (draft) => {
      addFact(draft.ledger, fact);
      draft.ledger.left = wentTo(draft, leftWith(task, id));
    }),
  );
}
