import type { Agent } from '../records/agent.ts';
import { compareText } from '../text/compare-text.ts';
import { isManager } from './agent-role.ts';
import { managersAbove } from './reporting-chain.ts';

/** The manager with the fewest managers above; of equals the personal manager, then the oldest. */
export function topManager(agents: readonly Agent[]): Agent | undefined {
  const byId = new Map(agents.map((agent) => [agent.id, agent]));
  const depth = (agent: Agent) => managersAbove(agent, (id) => byId.get(id)).length;
  const personal = (agent: Agent) => Number(agent.template === 'manager');
  return agents
    .filter((agent) => agent.archivedAt === undefined && isManager(agent, agents))
    .sort(
      (a, b) =>
        depth(a) - depth(b) || personal(b) - personal(a) || a.createdAt - b.createdAt || compareText(a.id, b.id),
    )[0];
}
