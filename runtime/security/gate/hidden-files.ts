// The files of the data folder tell of everybody's chats and work: a turn for others sees those that these people may know of.
import { join, relative, sep } from 'node:path';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { storedFileAt } from '../../media/tools/stored-file-at.ts';
import { seesNote } from '../../memory/colleagues/colleague-memory.ts';
import type { Services } from '../../services.ts';
import { isNotePath } from '../../storage/memory-paths.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import type { ColleagueTurnNeeds } from '../../visibility/colleague-turn.ts';
import { type ColleagueView, colleaguesBehind, colleagueView, isForSame } from '../../visibility/colleague-turn.ts';
import type { StepOfRun } from './gate-request.ts';

export type HiddenFilesNeeds = ColleagueTurnNeeds & Pick<Services, 'paths' | 'files' | 'knowledge'>;

/** Why such a turn may not touch this path. */
export function whyHidden(services: HiddenFilesNeeds, { path, capability, runId }: StepOfRun): string | undefined {
  const view = path ? colleagueView(services, runId) : undefined;
  if (!path || !view) return undefined;
  const { data, workspace, temp } = services.paths;
  const real = resolveRealPath(path, workspace);
  const liesIn = (folder: string) => realPathWithin(resolveRealPath(folder), real);
  const routeFrom = (folder: string) => relative(resolveRealPath(folder), real).split(sep);
  const why = `${view.why}. Not ${path}.`;
  if (liesIn(temp)) return isOthersScratch(services, view, routeFrom(temp)) ? why : undefined;
  if (liesIn(workspace) || !(liesIn(data) || realPathWithin(real, resolveRealPath(data)))) return undefined;
  const memory = join(data, 'memory');
  if (!liesIn(memory)) return seesStoredFile(services, view, path) ? undefined : why;
  if (capability === 'write')
    return `${view.why}. What they say I note with memory.write, which keeps whose words it is: not ${path}.`;
  const note = routeFrom(memory).join('/');
  // A search in a folder would read the notes that are closed to them.
  return isNotePath(note) && seesNote(services, view, note) ? undefined : why;
}

/**
 * In the scratch folder the app keeps copies of the pictures that agents look at, and what long commands answered: all of
 * it belongs to other turns, but what this crowd's own commands said.
 */
function isOthersScratch(services: Pick<Services, 'runs'>, { people }: ColleagueView, route: string[]): boolean {
  const [folder = '', runId = ''] = route.map((name) => name.toLowerCase());
  const { commands, pictures, recording } = scratchNames;
  if (folder !== commands) return ['', pictures].includes(folder) || folder.startsWith(recording);
  return !isForSame(colleaguesBehind(services, runId), people);
}

/** Whether the path leads to a file of a line that they read. */
export function seesStoredFile(
  services: Pick<Services, 'paths' | 'files'>,
  view: ColleagueView,
  path: string,
): boolean {
  const fileId = storedFileAt(services, resolveRealPath(path, services.paths.workspace));
  return fileId !== undefined && view.seesFile(fileId);
}
