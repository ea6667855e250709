import { isAssistant } from '../../../common/org/agent-role.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isPrivateSpace } from '../../visibility/private-space.ts';
import { lineReaches } from '../reporting-lines.ts';

/**
 * The agents of a private space, and an assistant at the top of its line: colleagues may see them, but neither read
 * nor change them. An agent that reports to the asking person is that person's own.
 */
export function worksForOwnerPersonally(services: Services, personId: string, agent: Agent): boolean {
  if (lineReaches(services, agent.id, personId)) return false;
  const isTop = services.agents.managers(agent.id).length === 0;
  return isPrivateSpace(services, agent.spaceId) || (isAssistant(agent) && isTop);
}
