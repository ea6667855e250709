import type { Services } from '../../services.ts';

/** Where an agent's turns start: its home project while that can be used, else the workspace. */
export function workFolder({ agentCore, paths }: Services, agentId: string): string {
  return agentCore.homes.usable(agentId) ?? paths.workspace;
}
