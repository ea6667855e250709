// Who stands at the top of the organisation.

import { humanId, isHumanId } from '../ids.ts';
import type { Agent } from '../records/agent.ts';
import { compareText } from '../text/compare-text.ts';
import { isAssistant, isManager } from './agent-role.ts';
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
export function managerDepth(byId: AgentsById, agent: Agent): number {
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

export function activeManagers(agents: readonly Agent[]): Agent[] {
  return agents.filter((agent) => isActive(agent) && isManager(agent, agents));
}

export function isActive(agent: Agent): boolean {
  return agent.archivedAt === undefined;
}

/** Lowest ranks first; of equals the oldest. */
export function ranked(agents: readonly Agent[], rankOf: (agent: Agent) => number[]): Agent[] {
  const byRanks = (a: number[], b: number[]) => a.map((rank, index) => rank - (b[index] ?? 0)).find(Boolean);
  return agents
    .map((agent) => ({ agent, ranks: [...rankOf(agent), agent.createdAt] }))
    .sort((a, b) => byRanks(a.ranks, b.ranks) ?? compareText(a.agent.id, b.agent.id))
    .map(({ agent }) => agent);
}
