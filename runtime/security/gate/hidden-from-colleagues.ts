import { join, relative, sep } from 'node:path';
import type { GateCapability } from '../../../common/security/security-settings.ts';
import { storedFileAt } from '../../media/tools/stored-file-at.ts';
import { isNotePath } from '../../memory/folder/memory-paths.ts';
import type { Services } from '../../services.ts';
import { scratchNames } from '../../storage/scratch-names.ts';
import { seesMemory, writesMemory } from '../../visibility/colleague-memory.ts';
import { type ColleagueView, colleaguesBehind, colleagueView } from '../../visibility/colleague-turn.ts';
import { realPathWithin, resolveRealPath } from '../real-path.ts';
import type { GateRequest } from './gate-request.ts';

/**
 * Why a turn that follows a colleague's words may not touch this path: the files of the data folder tell of everybody's
 * chats and work.
 */
export function hiddenFromColleagues(services: Services, { path, capability, runId }: GateRequest): string | undefined {
  const view = path ? colleagueView(services, runId) : undefined;
  if (!path || !view) return undefined;
  const { data, workspace, temp } = services.paths;
  const real = resolveRealPath(path, workspace);
  const liesIn = (folder: string) => realPathWithin(resolveRealPath(folder), real);
  const touchesData = liesIn(data) || realPathWithin(real, resolveRealPath(data));
  if (liesIn(temp) && isOthersScratch(services, view, real)) return `${view.why}. Not ${path}.`;
  if (!touchesData || [workspace, temp].some(liesIn)) return undefined;
  const isNote = liesIn(join(data, 'memory'));
  if (isNote && capability === 'write')
    return `${view.why}. What they say I note with memory.write, which keeps whose words it is: not ${path}.`;
  const isOpen = isNote ? !isOthersNote(services, view, path, capability) : seesStoredFile(services, view, path);
  return isOpen ? undefined : `${view.why}. Not ${path}.`;
}

/**
 * In the scratch folder the app keeps copies of the pictures that agents look at, and what long commands answered: all of
 * it belongs to other turns, but what this crowd's own commands said.
 */
function isOthersScratch(services: Services, { people }: ColleagueView, real: string): boolean {
  const [folder = '', runId = ''] = relative(resolveRealPath(services.paths.temp), real).toLowerCase().split(sep);
  const { commands, pictures, recording } = scratchNames;
  if (folder !== commands) return ['', pictures].includes(folder) || folder.startsWith(recording);
  const theirs = colleaguesBehind(services, runId);
  return theirs.length !== people.length || !theirs.every((id) => people.includes(id));
}

/** Whether the path is a place of the memory that is none of theirs. */
export function isOthersNote(
  services: Services,
  view: ColleagueView,
  path: string,
  capability: GateCapability,
): boolean {
  const { data, workspace } = services.paths;
  const [memory, real] = [resolveRealPath(join(data, 'memory')), resolveRealPath(path, workspace)];
  if (!realPathWithin(memory, real)) return false;
  const route = relative(memory, real).replaceAll(sep, '/');
  // A search in a folder would read the notes that are closed to them.
  if (!isNotePath(route)) return true;
  return !(capability === 'write' ? writesMemory : seesMemory)(services, view, route);
}

/** Whether the path leads to a file of a line that they read. */
export function seesStoredFile(services: Services, view: ColleagueView, path: string): boolean {
  const fileId = storedFileAt(services, resolveRealPath(path, services.paths.workspace));
  return fileId !== undefined && view.seesFile(fileId);
}
