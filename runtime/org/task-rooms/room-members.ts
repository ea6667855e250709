import { hasMember, leadIdOf } from '../../../common/chats/members.ts';
import { isPersonId, systemId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf, assigneeOf, giversOf, rootTaskId } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { CompanyRecords } from '../../sync/members/company-records.ts';
import { isForCompany } from '../../sync/members/to-company.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';
import { isHumanMemberId, isLiveAgentId } from '../../visibility/member-ids.ts';
import { assistantOf } from '../agents/own-agents.ts';

export type RoomMembersNeeds = Pick<
  Services,
  'clock' | 'kv' | 'numbers' | 'agents' | 'chats' | 'tasks' | 'devices' | 'people'
>;

export function taskPeople(services: Pick<Services, 'db'>, task: Task): string[] {
  const owner = task.assigneeKind === 'human' ? assigneeOf(task) : undefined;
  return [owner, task.createdBy, task.assignedBy].flatMap((id) => (id && isHumanMemberId(services, id) ? id : []));
}

/** The owner first. Archived, it still belongs there: what is written to it waits until it is restored, or another has the task. */
export function taskAgents(services: Pick<Services, 'agents'>, task: Task): string[] {
  const owner = agentOwnerOf(task) ?? '';
  const others = [task.assignedBy, task.createdBy].filter((id) => isLiveAgentId(services, id));
  return services.agents.get(owner) ? [owner, ...others] : others;
}

/** The lead first. A person's task in which no agent has a part gets their assistant. */
export function taskRoomAgents(services: RoomMembersNeeds, task: Task, caller: string): string[] {
  const agents = taskAgents(services, task);
  // The company does not know the agents that a member has of their own.
  const isAlone =
    agents.length === 0 &&
    task.assigneeKind === 'human' &&
    !isForCompany(services, new CompanyRecords(services), task.id);
  const assistant = isAlone ? assistantOf(services, assigneeOf(task)) : undefined;
  return [...agents, ...[assistant?.id, caller].filter((id) => isLiveAgentId(services, id))];
}

export function syncTaskRoomMembers(
  services: Pick<Services, 'kv' | 'chats'>,
  roomId: string,
  memberIds: readonly string[],
  lead: string | undefined,
  actor: string,
): void {
  // On a member's PC, the company sees to who is in the rooms of its tasks.
  if (companyPcOf(services, roomId)) return;
  const members = services.chats.members(roomId);
  const add = [...new Set(memberIds)].filter((id) => !hasMember(members, id));
  const newLead = lead === leadIdOf(members) ? undefined : lead;
  if (add.length > 0 || newLead) services.chats.setMembers(roomId, { add, lead: newLead }, actor, { quiet: true });
}

/**
 * The task is with somebody else, in another quest or gone: whoever had it leaves its room, unless they have another part there or
 * were added by hand.
 */
export function leaveTaskRoom(services: Services, { before }: { before: Task }): void {
  const { chats, tasks } = services;
  const roomId = rootTaskId(before);
  const former = new Set([assigneeOf(before), ...(before.ledger.had ?? [])].filter(isPersonId));
  if (former.size === 0 || companyPcOf(services, roomId)) return;
  const remove = [...former].filter((id) => chats.isMember(roomId, id) && !belongsInRoom(services, roomId, id));
  if (remove.length === 0) return;
  chats.setMembers(roomId, { remove }, systemId, { quiet: true });
  tasks.emitStored(roomId, ...tasks.repo.children(roomId).map(({ id }) => id));
}

/** Whether somebody who is or was in a task's room has a part in that work, or was added by hand. `leftAt`: with the company. */
export function belongsInRoom(services: Services, roomId: string, personId: string, leftAt = Infinity): boolean {
  const { chats, tasks } = services;
  const work = [tasks.repo.get(roomId) ?? [], tasks.repo.children(roomId)].flat();
  if (
    work.some((part) =>
      [...taskPeople(services, part), ...giversOf(part), handedOverBy(part, leftAt)].includes(personId),
    )
  )
    return true;
  const member = chats.conversationStore.member(roomId, personId);
  return member !== undefined && chats.messageStore.tellsOfJoining(roomId, personId, member.joinedAt);
}

/** Whoever says that they can't do it reads what is said to that, until somebody else is given it. Who left had to hand it over. */
function handedOverBy({ ledger }: Task, leftAt: number): string | undefined {
  const last = ledger.changes?.findLast(({ kind, undone }) => kind === 'give' && undone === undefined);
  return last && last.at < leftAt ? last.by : undefined;
}
