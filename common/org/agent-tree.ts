import type { Agent } from '../records/agent.ts';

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
