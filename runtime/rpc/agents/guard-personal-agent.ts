import { OstrelError } from '../../../common/errors.ts';
import { worksForOwnerPersonally } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';

/** Before a colleague changes an agent's instructions, mode, skills or place. */
export function guardPersonalAgent(services: Services, personId: string, agentId: string): void {
  const agent = services.agents.get(agentId);
  if (!agent || !worksForOwnerPersonally(services, personId, agent)) return;
  throw new OstrelError(
    'forbidden',
    'This agent works for the owner personally – its instructions, mode, skills and place stay as he set them.',
    { details: { agentId } },
  );
}
