import type { Agent } from '../records/agent.ts';

/** The active agents above one, nearest first. A person, an archived agent or a loop ends the walk. */
export function managersAbove(agent: Agent, agentById: (id: string) => Agent | undefined): Agent[] {
  const managers: Agent[] = [];
  const seen = new Set([agent.id]);
  for (let id = agent.managerId; id && !seen.has(id); ) {
    const manager = agentById(id);
    if (!manager || manager.archivedAt !== undefined) break;
    managers.push(manager);
    seen.add(id);
    id = manager.managerId;
  }
  return managers;
}

export interface AgentNode {
  agent: Agent;
  reports: AgentNode[];
}

/** Built from the roots down, so agents whose managers only form a loop are left out. */
export function agentTree(agents: readonly Agent[]): AgentNode[] {
  const nodes = new Map(agents.map((agent): [string, AgentNode] => [agent.id, { agent, reports: [] }]));
  const roots: AgentNode[] = [];
  for (const node of nodes.values()) {
    const manager = nodes.get(node.agent.managerId ?? '');
    (manager?.reports ?? roots).push(node);
  }
  return roots;
}
