import type { Agent } from '../records/agent.ts';

/** Whether the agent begins nothing by itself. What is said of it then: `pauseOf`. */
export function isAgentPaused({ status }: Pick<Agent, 'status'>): boolean {
  return status !== 'idle';
}
