import { mkdirSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import { isFolder } from '../../splits/git/worktrees/repository.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';
import type { Turn } from '../run/turn.ts';

/** Where an agent's turns start: its home project while that can be used, else the workspace. */
export function workFolder({ agentCore, paths }: Services, agentId: string): string {
  return agentCore.homes.usable(agentId) ?? paths.workspace;
}

/** A part works where its origin did, or in a worktree of its own. */
export function turnFolder(services: Services, { agent, split }: TurnWork): string {
  return split?.cwd ?? workFolder(services, agent.id);
}

/** Where the engine of a turn starts. What it reads there unasked must be open to all whom the turn is for. */
export function engineFolder(
  services: Services,
  { runId, work }: Pick<Turn, 'runId' | 'work'>,
  { caps }: Pick<Engine, 'caps'>,
): { cwd: string; closedFolder?: string } {
  const folder = presentFolder(services, turnFolder(services, work));
  if (caps.ownTools !== 'reads' || !colleagueView(services, runId)) return { cwd: folder };
  const step = {
    agentId: work.agent.id,
    runId,
    capability: 'read',
    path: folder,
    isFolder: true,
    isDeep: true,
  } as const;
  const isOpen = services.security.check(step) === 'open';
  return isOpen ? { cwd: folder } : { cwd: engineCwdDir(services.paths), closedFolder: folder };
}

/** Makes a workspace that was deleted since the start anew. Without its folder no program starts, and none says why. */
export function presentFolder({ paths }: Services, folder: string): string {
  if (!isFolder(folder) && folder === paths.workspace)
    attempt(() => mkdirSync(folder, { recursive: true, mode: 0o700 }));
  if (isFolder(folder)) return folder;
  const message = `The working folder ${folder} is missing. Put it back, or connect its disk, then press Retry.`;
  throw new OstrelError('bad_request', message, { details: { setup: true } });
}
