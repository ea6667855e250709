import { mkdirSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import { isFolder } from '../../splits/git/worktrees/repository.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';

/** Where an agent's turns start: its home project while that can be used, else the workspace. */
export function workFolder({ agentCore, paths }: Services, agentId: string): string {
  return agentCore.homes.usable(agentId) ?? paths.workspace;
}

/** A part works where its origin did, or in a worktree of its own. */
export function turnFolder(services: Services, { agent, split }: TurnWork): string {
  return split?.cwd ?? workFolder(services, agent.id);
}

/** Makes a workspace that was deleted since the start anew. Without its folder no program starts, and none says why. */
export function presentFolder({ paths }: Services, folder: string): string {
  if (!isFolder(folder) && folder === paths.workspace)
    attempt(() => mkdirSync(folder, { recursive: true, mode: 0o700 }));
  if (isFolder(folder)) return folder;
  const message = `The working folder ${folder} is missing. Put it back, or connect its disk, then press Retry.`;
  throw new OstrelError('bad_request', message, { details: { setup: true } });
}
