import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { isCheckIn } from './check-in-wake.ts';
import { idleRecord } from './idle-record.ts';
import { openWork } from './open-loops.ts';

export interface AgentWorkState {
  state: 'paused' | 'working' | 'open' | 'idle';
  /** The number of open work items. */
  open: number;
  nextLookAt?: number;
  /** Since when. */
  stuck?: number;
}

export function workStatesOf(
  services: Services,
  agents: readonly Agent[],
): (AgentWorkState & Pick<Agent, 'id' | 'name'>)[] {
  const running = new Set(services.turns.activity().map(({ agentId }) => agentId));
  const work = openWork(
    services,
    agents.map(({ id }) => id),
  );
  const checkIns = (attempt(() => services.wakes.waiting()) ?? []).filter(isCheckIn);
  return agents.map((agent) => {
    const { id, name } = agent;
    const open = work.filter(({ agentId }) => agentId === id).length;
    const nextLookAt = checkIns.find(({ agentId }) => agentId === id)?.dueAt;
    return { id, name, ...agentWorkState(services, agent, running.has(id), { open, nextLookAt }) };
  });
}

/** The names of the agents that have something open and are not at it, for the status file. */
export function checkInCounts(services: Services): { open: string[]; stuck: string[] } {
  const agents = workStatesOf(services, services.org.list()).filter(({ state }) => state === 'open');
  return {
    open: agents.filter(({ stuck }) => !stuck).map(({ name }) => name),
    stuck: agents.filter(({ stuck }) => stuck).map(({ name }) => name),
  };
}

function agentWorkState(
  services: Services,
  agent: Agent,
  running: boolean,
  { open, nextLookAt }: Pick<AgentWorkState, 'open' | 'nextLookAt'>,
): AgentWorkState {
  if (agent.status === 'paused') return { state: 'paused', open };
  if (running) return { state: 'working', open };
  const stuck = idleRecord(services, agent.id).stuckAt;
  return dropUndefined({ state: open || nextLookAt || stuck ? 'open' : 'idle', open, nextLookAt, stuck });
}
