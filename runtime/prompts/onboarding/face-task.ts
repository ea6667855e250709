import type { Agent } from '../../../common/records/agent.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';

/**
 * Gives an agent the task of making its own portrait and voice, or with `again` (the time of the wish) a new
 * portrait. The task's id; nothing for an agent that is archived or works on another PC.
 */
export function createFaceTask(
  _services: Services,
  _agent: Agent,
  _options: { again?: number } = {},
): string | undefined {
  return refuseNotBuilt("agents' portraits");
}
