import type { Agent } from '../../common/records/agent.ts';
import { hasJoined, type Person } from '../../common/records/person.ts';
import { ConversationStore } from '../storage/chats/conversation-store.ts';
import type { Database } from '../storage/database.ts';
import { agentsVisibleTo, spacesOfPerson } from './visible-agents.ts';

/** Whoever is shown something of the company: at their page, by an agent's tools or in its prompt. */
export interface Reader {
  /** Nobody else reads along. Devices, accounts and settings are for nobody but the owner. */
  readonly isOwner: boolean;
  seesAgent(agent: Agent): boolean;
  seesSpace(spaceId: string): boolean;
  seesPerson(person: Person): boolean;
}

export const ownerReads: Reader = {
  isOwner: true,
  seesAgent: () => true,
  seesSpace: () => true,
  seesPerson: () => true,
};

export function colleagueReads(db: Database, colleague: Person): Reader {
  return {
    isOwner: false,
    seesAgent: agentsVisibleTo(db, colleague),
    seesSpace: spacesOfPerson(db, colleague),
    // Of those who have left, members see whose name their old lines bear.
    seesPerson: (person) => person.status !== 'revoked' || hasJoined(person) || colleague.role === 'ceo',
  };
}

/** On a member's PC: whoever leads the company has its agents and people, and nothing of the member's own. */
export const leaderReads: Reader = {
  isOwner: false,
  seesAgent: ({ ofCompany }) => ofCompany === true,
  seesSpace: () => false,
  seesPerson: ({ fromEmployer }) => fromEmployer === true,
};

/** Somebody of whom the company has no entry: they know whom they share a chat with. */
export function chatMateReads(db: Database, memberId: string): Reader {
  const mates = new Set(new ConversationStore(db).chatMateIds(memberId));
  return {
    isOwner: false,
    seesAgent: ({ id }) => mates.has(id),
    seesSpace: () => false,
    seesPerson: ({ id }) => mates.has(id),
  };
}

/** Mail and scripts see nobody, and their work has to find its way: an agent gives it on among those of its own space. */
export function errandReads(spaceOfAgent: string | undefined): Reader {
  return {
    isOwner: false,
    seesAgent: ({ spaceId }) => spaceId === spaceOfAgent,
    seesSpace: (id) => id === spaceOfAgent,
    seesPerson: ({ status }) => status !== 'revoked',
  };
}
