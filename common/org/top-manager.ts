// Who stands at the top of the organisation, and who steps in when work has nobody.

import { humanId, isHumanId } from '../ids.ts';
import type { Agent } from '../records/agent.ts';
import { compareText } from '../text/compare-text.ts';
import { isAssistant, isManager } from './agent-role.ts';
import { isAgentPaused } from './is-agent-paused.ts';
import { managersAbove } from './reporting-chain.ts';

type AgentsById = ReadonlyMap<string, Agent>;

const maxStepsToTop = 20;

export function agentsById(agents: readonly Agent[]): AgentsById {
  return new Map(agents.map((agent) => [agent.id, agent]));
}

export function topHumanOf(byId: AgentsById, agent: Agent): string {
  let id = agent.managerId;
  for (let steps = 0; id && steps < maxStepsToTop; steps++) {
    if (isHumanId(id)) return id;
    id = byId.get(id)?.managerId;
  }
  return humanId;
}

/** How many active agents stand above it. */
function managerDepth(byId: AgentsById, agent: Agent): number {
  return managersAbove(agent, (id) => byId.get(id)).length;
}

export function assistantCandidate(agents: readonly Agent[], personId: string): Agent | undefined {
  const byId = agentsById(agents);
  const assistants = agents.filter((agent) => isActive(agent) && isAssistant(agent));
  const own = assistants.filter((agent) => managerDepth(byId, agent) === 0 && topHumanOf(byId, agent) === personId);
  return ranked(own, () => [])[0];
}

/** Of the managers that `fits` accepts, the highest. */
export function topManager(agents: readonly Agent[], fits = (_: Agent) => true): Agent | undefined {
  const byId = agentsById(agents);
  const rankOf = (agent: Agent) => [managerDepth(byId, agent), agent.template === 'manager' ? 0 : 1];
  return ranked(activeManagers(agents).filter(fits), rankOf)[0];
}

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

function activeManagers(agents: readonly Agent[]): Agent[] {
  return agents.filter((agent) => isActive(agent) && isManager(agent, agents));
}

function isActive(agent: Agent): boolean {
  return agent.archivedAt === undefined;
}

/** Lowest ranks first; of equals the oldest. */
function ranked(agents: readonly Agent[], rankOf: (agent: Agent) => number[]): Agent[] {
  const byRanks = (a: number[], b: number[]) => a.map((rank, index) => rank - (b[index] ?? 0)).find(Boolean);
  return agents
    .map((agent) => ({ agent, ranks: [...rankOf(agent), agent.createdAt] }))
    .sort((a, b) => byRanks(a.ranks, b.ranks) ?? compareText(a.agent.id, b.agent.id))
    .map(({ agent }) => agent);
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
