import { humanId } from '../../../common/ids.ts';
import { isAssistant } from '../../../common/org/agent-role.ts';
import { agentsById, assistantCandidate, topHumanOf, topManager } from '../../../common/org/top-manager.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isPrivateSpace } from '../../visibility/private-space.ts';
import { lineReaches } from '../reporting-lines.ts';

type Needs = Pick<Services, 'agents'>;

/**
 * The agents of this PC's person. A member's PC has those of the company too, which tell the company what they hear: they get
 * none of what is the person's alone.
 */
export function ownAgents({ agents }: Needs, { untouched = false } = {}): Agent[] {
  return agents.list({ includeArchived: untouched, untouched }).filter(({ ofCompany }) => !ofCompany);
}

/** Who looks after what the app itself has for this PC's person. */
export function ownTopManager(services: Needs): Agent | undefined {
  return topManager(ownAgents(services));
}

/** A person's assistant. The owner, having none, is served by their top manager, that of the private space first. */
export function assistantOf(services: Pick<Services, 'agents'>, personId: string): Agent | undefined {
  const agents = ownAgents(services, { untouched: true });
  const assistant = assistantCandidate(agents, personId);
  if (assistant || personId !== humanId) return assistant;

  const byId = agentsById(agents);
  const isOwners = (agent: Agent) => topHumanOf(byId, agent) === humanId;
  const home = services.agents.spaces.list().find(({ kind }) => kind === 'private');
  const atHome = home && topManager(agents, (agent) => isOwners(agent) && agent.spaceId === home.id);
  return atHome ?? topManager(agents, isOwners);
}

/**
 * The agents of a private space, and an assistant at the top of its line: colleagues may see them, but neither read
 * nor change them. An agent that reports to the asking person is that person's own.
 */
export function worksForOwnerPersonally(services: Services, personId: string, agent: Agent): boolean {
  if (lineReaches(services, agent.id, personId)) return false;
  const isTop = services.agents.managers(agent.id).length === 0;
  return isPrivateSpace(services, agent.spaceId) || (isAssistant(agent) && isTop);
}
