import { OstrelError } from '../../common/errors.ts';
import { humanId, isPersonId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Person } from '../../common/records/person.ts';
import type { Services } from '../services.ts';
import { isActivePerson } from '../storage/people-store.ts';
import { idFromColleague } from './ids-for-colleague.ts';
import { worksWithAgent } from './works-with-agent.ts';

export function requireStartChats({ scopes }: Person): void {
  if (scopes.startChats) return;
  throw new OstrelError('forbidden', 'You may not start chats here. Ask the owner of the organisation.');
}

/** An agent that does not exist is refused like one of another space. */
export function requireAgentInSpaces(
  services: Pick<Services, 'db' | 'agents'>,
  colleague: Person,
  agentId: string,
  details?: JsonObject,
): void {
  if (worksWithAgent(services, colleague, agentId)) return;
  throw new OstrelError('forbidden', 'You may not work with this agent.', { details });
}

/** Sorts the ids a colleague wants in a chat, in the system's spelling and without the colleague. */
export function classifyMembers(
  services: Pick<Services, 'db' | 'agents'>,
  colleague: Person,
  givenIds: readonly string[],
) {
  const ids = givenIds.map((id) => idFromColleague(colleague.id, id)).filter((id) => id !== colleague.id);
  const people: string[] = [];
  const agentIds: string[] = [];
  for (const id of ids) {
    if (isPersonId(id)) {
      if (!isActivePerson(services.db, id)) {
        throw new OstrelError('not_found', 'This person is not in the organisation.', { details: { personId: id } });
      }
      people.push(id);
    } else if (id !== humanId) {
      requireAgentInSpaces(services, colleague, id, { agentId: id });
      agentIds.push(id);
    }
  }
  return { agentIds, people, owner: ids.includes(humanId) };
}
