import type { Agent } from '../records/agent.ts';

export type AgentRole = 'manager' | 'assistant' | 'worker';

type Trade = Pick<Agent, 'template' | 'mode'>;

const managerWords = ['manager', 'head'];
const assistantWords = ['secretary', 'ceo-assistant'];

/** The template, when there is one, decides alone: a mode can be changed for a while. */
function tradeOf(agent: Trade): string {
  return agent.template || agent.mode;
}

export function isAssistant(agent: Trade): boolean {
  return assistantWords.includes(tradeOf(agent));
}

export function agentRole(agent: Trade & Pick<Agent, 'id'>, agents: readonly Agent[]): AgentRole {
  if (managerWords.includes(tradeOf(agent))) return 'manager';
  if (isAssistant(agent)) return 'assistant';
  return agents.some((other) => other.archivedAt === undefined && other.managerId === agent.id) ? 'manager' : 'worker';
}

export function isManager(agent: Agent, agents: readonly Agent[]): boolean {
  return agentRole(agent, agents) === 'manager';
}
