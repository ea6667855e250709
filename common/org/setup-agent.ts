import type { Agent } from '../records/agent.ts';
import { isManager } from './agent-role.ts';
import { isPaused } from './is-paused.ts';

/** The agent that takes set-up chores. */
export function setupAgent(agents: readonly Agent[]): Agent | undefined {
  const active = agents.filter((agent) => !isPaused(agent) && !agent.archivedAt);
  const managers = active.filter((agent) => isManager(agent, agents));
  return (
    managers.find(({ managerId }) => !managerId) ??
    managers[0] ??
    active.find(({ mode }) => mode === 'computer') ??
    active[0]
  );
}
