import { join } from 'node:path';
import { storedFileAt } from '../../media/tools/stored-file-at.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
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
  const fileId = storedFileAt(services, real);
  return fileId && view.seesFile(fileId) ? undefined : `${view.why}. Not ${path}.`;
}
