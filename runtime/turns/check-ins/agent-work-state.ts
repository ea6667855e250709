import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { LeftOpen } from '../../../common/records/activity.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { workingAgents } from '../agent-activity.ts';
import { isCheckIn } from './check-in-wake.ts';
import { idleRecords } from './idle-record.ts';
import { openWork } from './open-loops.ts';

export interface AgentWorkState {
  state: 'paused' | 'working' | 'open' | 'idle';
  /** The number of open work items. */
  open: number;
  left?: LeftOpen;
  nextLookAt?: number;
  /** Since when. */
  stuck?: number;
}

/** Read at once for all agents, since the page, the status file and every prompt ask while turns start and end. */
export function workStatesOf(
  services: Services,
  agents: readonly Agent[],
): (AgentWorkState & Pick<Agent, 'id' | 'name'>)[] {
  const agentIds = agents.map(({ id }) => id);
  const running = workingAgents(services);
  const waiting = attempt(() => services.wakes.waiting(agentIds)) ?? [];
  const open = new Map<string, number>();
  for (const { agentId } of openWork(services, agentIds, waiting)) open.set(agentId, (open.get(agentId) ?? 0) + 1);
  // An agent has one check-in at most.
  const nextLooks = new Map(waiting.filter(isCheckIn).map(({ agentId, dueAt }) => [agentId, dueAt]));
  const records = idleRecords(services);
  return agents.map((agent) => {
    const { id, name } = agent;
    const { left, stuckAt: stuck } = records.get(id) ?? {};
    const facts = { open: open.get(id) ?? 0, left, nextLookAt: nextLooks.get(id), stuck };
    return { id, name, ...agentWorkState(agent, running.has(id), facts) };
  });
}

/** The names of the agents that have something open and are not at it, for the status file. */
export function checkInCounts(services: Services): { open: string[]; stuck: string[] } {
  const agents = workStatesOf(services, services.agents.list()).filter(({ state }) => state === 'open');
  return {
    open: agents.filter(({ stuck }) => !stuck).map(({ name }) => name),
    stuck: agents.filter(({ stuck }) => stuck).map(({ name }) => name),
  };
}

function agentWorkState(
  agent: Agent,
  running: boolean,
  { open, ...more }: Omit<AgentWorkState, 'state'>,
): AgentWorkState {
  if (isAgentPaused(agent)) return { state: 'paused', open };
  if (running) return { state: 'working', open };
  // One that has only not said that it is through is asked again, too, and has nothing open all the same.
  if (!open && !more.left) return { state: 'idle', open };
  return dropUndefined({ state: 'open', open, ...more });
}
