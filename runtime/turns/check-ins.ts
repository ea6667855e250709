import type { Agent } from '../../common/records/agent.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../server/services.ts';

export interface AgentWorkState {
  state: 'paused' | 'working' | 'open' | 'idle';
  /** The number of open work items. */
  open: number;
  nextLookAt?: number;
  stuck?: number;
}

export function agentWorkState(_services: Services, _agent: Agent, _running: boolean): AgentWorkState {
  return refuseNotBuilt('agentWorkState');
}

/** Wakes an idle agent at that time if it owns open work, and says whether it will. */
export function armOpenWorkCheckIn(_services: Services, _agentId: string, _at: number): boolean {
  return refuseNotBuilt('armOpenWorkCheckIn');
}
