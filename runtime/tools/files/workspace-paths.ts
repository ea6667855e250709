import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, systemErrorCode } from '../../../common/errors.ts';
import { absolutePath, realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import type { ToolContext } from '../tool-context.ts';
import { reversibleEffect, type ToolEffect } from '../tool-effect.ts';

type PathContext = Pick<ToolContext, 'services' | 'split'>;

const outsideText = 'Path is outside the folder.';

/** Where relative paths start: the workspace, or the worktree of a part that has its own. */
export function baseFolder({ services, split }: PathContext): string {
  return (split?.worktree && split.cwd) || services.paths.workspace;
}

/** Read as the gate reads it, so that a tool acts on the path that was allowed. */
export function workspacePath(context: PathContext, path = '.'): string {
  return absolutePath(path, baseFolder(context));
}

export function realWorkspacePath(context: PathContext, path?: string): string {
  return resolveRealPath(workspacePath(context, path));
}

export function runCwd(context: PathContext, cwd?: string): string {
  return workspacePath(context, cwd?.trim() ? cwd : context.split?.cwd);
}

/** Links followed as far as the path exists. A broken link is refused: writing to it would land where it points. */
export function realPathOfTail(path: string): string {
  try {
    return realpathSync.native(path);
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '') && !attempt(() => lstatSync(path));
    if (!isMissing) throw new OstrelError('forbidden', 'This path cannot be checked (no access or a broken link).');
    if (dirname(path) === path) throw new OstrelError('forbidden', outsideText);
    return join(realPathOfTail(dirname(path)), basename(path));
  }
}

/** The real path; refused when the path, or a link on it, leads out of the root. */
export function resolveInside(root: string, path: string): string {
  const resolved = resolve(root, path);
  const real = realPathWithin(root, resolved) && realPathOfTail(resolved);
  if (!real || !realPathWithin(realPathOfTail(resolve(root)), real)) throw new OstrelError('forbidden', outsideText);
  return real;
}

/** With forward slashes when the path lies inside the root; otherwise as given. */
export function workspaceRelative(root: string, path: string): string {
  const [realRoot, real] = [resolveRealPath(root), resolveRealPath(path, root)];
  return realPathWithin(realRoot, real) ? relative(realRoot, real).split(sep).join('/') || '.' : path;
}

/**
 * How a file tool names a path to the person and the agent: where it really leads. A path from the workspace would mean
 * another place to a part with its own worktree, which gets the whole one.
 */
export function shownPath(context: PathContext, path?: string): string {
  const real = realWorkspacePath(context, path);
  return context.split?.worktree ? real : workspaceRelative(context.services.paths.workspace, real);
}

export function readEffect(context: PathContext, verb: string, path?: string): ToolEffect {
  const shown = shownPath(context, path);
  return reversibleEffect(`${verb} ${shown}`, shown);
}

export function missingFileText({ services, runId }: ToolContext, written: string, resolved: string): string {
  if (/^~(?=$|[\\/])/.test(written))
    return `No file or folder at ${written}: "~" is not read as the home folder. I give the whole path: ${join(services.outside.home, written.slice(1))}`;
  const found = services.files.get(basename(resolved).toLowerCase());
  const view = colleagueView(services, runId);
  const stored = found && view?.seesFile(found.id) !== false ? found : undefined;
  const place = stored && services.files.path(stored.id);
  if (place && !existsSync(place) && blobIdOfPath(services.paths, resolved))
    return `The content of ${stored.name} is not on this PC, and no other one that can be reached now gave it.`;
  // An agent that has moved here still has the paths of its former PC before it.
  if (place) return `No file or folder at ${written}: on this PC, ${stored.name} is at ${place}`;
  const where = isAbsolute(written) ? written : `${written} (read as ${resolved})`;
  return `No file or folder at ${where}. files.list shows a folder, files.search finds a name.`;
}
