import { join } from 'node:path';
import { storedFileAt } from '../../media/tools/stored-file-at.ts';
import type { Services } from '../../services.ts';
import { type ColleagueView, colleagueView } from '../../visibility/colleague-turn.ts';
import { realPathWithin, resolveRealPath } from '../real-path.ts';
import type { GateRequest } from './gate-request.ts';

/**
 * Why a turn that follows a colleague's words may not touch this path: the files of the data folder tell of everybody's
 * chats and work.
 */
export function hiddenFromColleagues(services: Services, { path, runId }: GateRequest): string | undefined {
  const view = path ? colleagueView(services, runId) : undefined;
  if (!path || !view) return undefined;
  const { data, workspace, temp } = services.paths;
  const real = resolveRealPath(path, workspace);
  const liesIn = (folder: string) => realPathWithin(resolveRealPath(folder), real);
  const touchesData = liesIn(data) || realPathWithin(real, resolveRealPath(data));
  if (!touchesData || [workspace, temp, join(data, 'memory')].some(liesIn)) return undefined;
  return seesStoredFile(services, view, path) ? undefined : `${view.why}. Not ${path}.`;
}

/** Whether the path leads to a file of a line that they read. */
export function seesStoredFile(services: Services, view: ColleagueView, path: string): boolean {
  const fileId = storedFileAt(services, resolveRealPath(path, services.paths.workspace));
  return fileId !== undefined && view.seesFile(fileId);
}
