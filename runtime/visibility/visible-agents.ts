import { dropUndefined } from '../../common/columns.ts';
import type { Agent } from '../../common/records/agent.ts';
import type { Person } from '../../common/records/person.ts';
import { ConversationStore } from '../storage/chats/conversation-store.ts';
import type { Database } from '../storage/database.ts';
import { idForColleague } from './ids-for-colleague.ts';

/** What belongs to no space is only within the scope of all spaces. */
export function spaceInPersonScopes({ scopes }: Person, spaceId: string | undefined): boolean {
  return scopes.spaces === 'all' || (spaceId !== undefined && scopes.spaces.includes(spaceId));
}

/** The agents of a person's spaces and chats, their manager, and those they manage. */
export function agentsVisibleTo(db: Database, colleague: Person): (agent: Agent) => boolean {
  if (colleague.status === 'revoked') return () => false;
  const chatMates = new Set(new ConversationStore(db).chatMateIds(colleague.id));
  return ({ id, spaceId, managerId }) =>
    spaceInPersonScopes(colleague, spaceId) ||
    chatMates.has(id) ||
    id === colleague.managerId ||
    managerId === colleague.id;
}

/** A CEO gets the `full` record; a member learns who the agent is, not how it is set up. */
export function agentForColleague(personId: string, agent: Agent, full: boolean): Agent {
  const { id, name, role, avatar, spaceId, team, mode, status, createdAt, updatedAt, archivedAt } = agent;
  const short = { id, name, role, avatar, spaceId, team, mode, status, createdAt, updatedAt, archivedAt };
  return dropUndefined({
    ...(full ? agent : { ...short, skills: [], modelPolicy: {} }),
    managerId: agent.managerId && idForColleague(personId, agent.managerId),
    createdBy: idForColleague(personId, agent.createdBy),
  });
}
