import { humanId } from '../../../common/ids.ts';
import { agentsById, assistantCandidate, topHumanOf, topManager } from '../../../common/org/top-manager.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { ownAgents } from './own-agents.ts';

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
