import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';

/** The agent exists, is neither archived nor paused, and works on this PC. */
export function isSwitchedOn(services: Pick<Services, 'pcs'>, agent: Agent | undefined): agent is Agent {
  return (
    agent !== undefined &&
    agent.archivedAt === undefined &&
    !isAgentPaused(agent) &&
    !services.pcs.agentElsewhere(agent.id)
  );
}
