// What the company consists of, for whoever reads it. The page, the agents' tools and their prompts all ask here, so no agent
// tells others what the page hides from them.
import type { Agent } from '../../common/records/agent.ts';
import type { Person } from '../../common/records/person.ts';
import type { Space } from '../../common/records/space.ts';
import type { Services } from '../services.ts';
import { type ColleagueTurnNeeds, colleagueView } from './colleague-turn.ts';
import { ownerReads, type Reader } from './readers.ts';

export function readerOfTurn(services: ColleagueTurnNeeds, runId: string | undefined): Reader {
  return colleagueView(services, runId) ?? ownerReads;
}

export function agentsFor(
  { agents }: Pick<Services, 'agents'>,
  reader: Reader,
  filter?: Parameters<Services['agents']['list']>[0],
): Agent[] {
  return agents.list(filter).filter((agent) => reader.seesAgent(agent));
}

export function spacesFor({ agents }: Pick<Services, 'agents'>, reader: Reader): Space[] {
  return agents.spaces.list().filter(({ id }) => reader.seesSpace(id));
}

export function peopleFor({ people }: Pick<Services, 'people'>, reader: Reader): Person[] {
  return people.list().filter((person) => reader.seesPerson(person));
}
