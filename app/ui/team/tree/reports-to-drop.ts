import { chainReaches } from '../../../../common/org/chain-reaches.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Person } from '../../../../common/records/person.ts';

export interface TeamMembers {
  /** The person's own that are not archived. */
  agents: ReadonlyMap<string, Pick<Agent, 'id' | 'managerId'>>;
  people: ReadonlyMap<string, Pick<Person, 'id' | 'managerId' | 'owner' | 'fromEmployer'>>;
}

export interface ReportsToDrop {
  agentId: string;
  /** Null for the owner. */
  managerId: string | null;
}

/**
 * What dropping one member on another changes. A person dropped on an agent becomes its manager. Nothing when all
 * would stay as it is, or when the agent would come to stand above itself.
 */
export function reportsToDrop(
  sourceId: string,
  targetId: string,
  { agents, people }: TeamMembers,
): ReportsToDrop | undefined {
  const [agentId, aboveId] = agents.has(sourceId) ? [sourceId, targetId] : [targetId, sourceId];
  const agent = agents.get(agentId);
  const person = people.get(aboveId);
  if (!agent || !(agents.has(aboveId) || (person && !person.fromEmployer))) return undefined;
  const managerId = person?.owner ? null : aboveId;
  if (managerId === (agent.managerId ?? null)) return undefined;
  const managerOf = (id: string) => (agents.get(id) ?? people.get(id))?.managerId;
  return managerId && chainReaches(managerOf, managerId, agentId) ? undefined : { agentId, managerId };
}
