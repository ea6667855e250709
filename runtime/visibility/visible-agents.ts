import type { Agent } from '../../common/records/agent.ts';
import { agentFields } from '../../common/records/agent-columns.ts';
import type { Person } from '../../common/records/person.ts';
import type { Space } from '../../common/records/space.ts';
import { ConversationStore } from '../storage/chats/conversation-store.ts';
import type { Database } from '../storage/database.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { sharedSpaces } from './private-work-sql.ts';
import { toAll, toldTo } from './told.ts';

/** The spaces that a person was given. What belongs to none is not within the scope of some. */
export function spacesOfPerson(db: Database, { scopes: { spaces } }: Person): (spaceId: string | undefined) => boolean {
  if (spaces === 'all') return () => true;
  if (spaces !== 'allButPrivate') return (id) => id !== undefined && spaces.includes(id);
  const shared = new Set(db.all(sharedSpaces).map(({ id }) => id));
  return (id) => id === undefined || shared.has(id);
}

const spaceTells = {
  id: toAll,
  name: toAll,
  kind: toAll,
  color: toAll,
  sort: toAll,
  createdAt: toAll,
  archivedAt: toAll,
} as const satisfies Record<keyof Space, object>;

export function spaceForColleague(space: Space): Space {
  return toldTo('colleague', space, spaceTells, {});
}

/** The agents of a person's spaces and chats, their manager, and those they manage. */
export function agentsVisibleTo(db: Database, colleague: Person): (agent: Agent) => boolean {
  if (colleague.status === 'revoked') return () => false;
  const chatMates = new Set(new ConversationStore(db).chatMateIds(colleague.id));
  const hasSpace = spacesOfPerson(db, colleague);
  return ({ id, spaceId, managerId }) =>
    hasSpace(spaceId) || chatMates.has(id) || id === colleague.managerId || managerId === colleague.id;
}

export function agentForColleague(personId: string, agent: Agent, toLeader: boolean): Agent {
  const forms = {
    managerId: agent.managerId && idForColleague(personId, agent.managerId),
    createdBy: idForColleague(personId, agent.createdBy),
  };
  return toLeader
    ? toldTo('ceo', agent, agentFields, forms)
    : toldTo('member', agent, agentFields, { ...forms, skills: [], modelPolicy: {} });
}
