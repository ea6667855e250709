// Who steps in when work has nobody.
import type { Agent } from '../records/agent.ts';
import { isAssistant, isManager } from './agent-role.ts';
import { isAgentPaused } from './is-agent-paused.ts';
import { activeManagers, agentsById, isActive, managerDepth, ranked, topManager } from './top-manager.ts';

/** Who takes over the work of an agent that is archived. */
export function successorOf(agents: readonly Agent[], { id, managerId, spaceId }: Agent): Agent | undefined {
  const manager = agents.find((agent) => agent.id === managerId && isActive(agent));
  return manager ?? takeoverCandidates(agents, spaceId, id)[0];
}

/** The managers that can take work of a space over: its own, those of no space, then the top ones of other spaces. */
export function takeoverCandidates(agents: readonly Agent[], spaceId: string | undefined, exceptId?: string): Agent[] {
  const byId = agentsById(agents);
  const nearness = (agent: Agent) => (agent.spaceId === undefined ? 1 : agent.spaceId === spaceId ? 0 : 2);
  const candidates = activeManagers(agents).filter(
    (agent) => agent.id !== exceptId && (nearness(agent) < 2 || managerDepth(byId, agent) === 0),
  );
  return ranked(candidates, (agent) => [nearness(agent), managerDepth(byId, agent)]);
}

/** The agent that places what the work router cannot. */
export function routerFallbackAgent(agents: readonly Agent[], spaceId?: string): Agent | undefined {
  const byId = agentsById(agents);
  const rankOf = (agent: Agent) => [isAssistant(agent) ? 0 : 1, Math.min(1, managerDepth(byId, agent))];
  const spaceLead = spaceId === undefined ? undefined : takeoverCandidates(agents, spaceId)[0];
  return spaceLead ?? topManager(agents) ?? ranked(agents.filter(isActive), rankOf)[0];
}

/** The agent that takes set-up chores. */
export function setupAgent(agents: readonly Agent[]): Agent | undefined {
  const active = agents.filter((agent) => !isAgentPaused(agent) && !agent.archivedAt);
  const managers = active.filter((agent) => isManager(agent, agents));
  return (
    managers.find(({ managerId }) => !managerId) ??
    managers[0] ??
    active.find(({ mode }) => mode === 'computer') ??
    active[0]
  );
}
