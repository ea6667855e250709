import type { Services } from '../../services.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';

/** Where an agent's turns start: its home project while that can be used, else the workspace. */
export function workFolder({ agentCore, paths }: Services, agentId: string): string {
  return agentCore.homes.usable(agentId) ?? paths.workspace;
}

/** A part works where its origin did, or in a worktree of its own. */
export function turnFolder(services: Services, { agent, split }: TurnWork): string {
  return split?.cwd ?? workFolder(services, agent.id);
}
