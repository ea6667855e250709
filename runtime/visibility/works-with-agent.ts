import { agentIdsOf } from '../../common/chats/members.ts';
import { isPersonId } from '../../common/ids.ts';
import type { Member } from '../../common/records/conversation.ts';
import type { Person } from '../../common/records/person.ts';
import type { Services } from '../services.ts';
import { spacesOfPerson } from './visible-agents.ts';

type Needs = Pick<Services, 'db' | 'agents'>;

export function worksWithAgent({ db, agents }: Needs, colleague: Person, agentId: string | undefined): boolean {
  const agent = agentId === undefined ? undefined : agents.get(agentId);
  return agent !== undefined && spacesOfPerson(db, colleague)(agent.spaceId);
}

/**
 * The agents of a chat that do not answer the colleague there, who no longer works with them. Where others are in it, these
 * have let the two speak, and in a task's room the work has.
 */
export function agentsClosedTo(
  services: Needs & Pick<Services, 'people'>,
  personId: string,
  chatId: string,
  members: readonly Member[],
): string[] {
  const isAlone = members.every(({ kind, memberId }) => kind === 'agent' || memberId === personId);
  const colleague = isPersonId(personId) && isAlone ? services.people.repo.get(personId) : undefined;
  const closed = colleague ? agentIdsOf(members).filter((id) => !worksWithAgent(services, colleague, id)) : [];
  const isTasksRoom = () => services.db.get('SELECT 1 FROM tasks WHERE id = ?', [chatId]) !== undefined;
  return closed.length > 0 && isTasksRoom() ? [] : closed;
}
