import type { Services } from '../../../services.ts';

/** Whether the gate lets the agent read the path without asking. Without an agent it is the runtime that reads. */
export function mayRead({ security }: Services, agentId: string | undefined, path: string): boolean {
  return agentId === undefined || security.check({ agentId, capability: 'read', path }) === 'open';
}
