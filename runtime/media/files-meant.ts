import { type Stats, statSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { asOnDisk } from '../../machine/files/as-on-disk.ts';
import type { Services } from '../services.ts';
import { existingPath, type FileFinder } from './absolutize-links.ts';
import { folderOfRun } from './paths/folder-of-run.ts';

const maxFolders = 10;
const maxLookUps = 3000;
const folderChange = /\bcd\s+(?:"([^"\n]+)"|'([^'\n]+)'|([^\s;&|]+))/g;
/** A quoted path, or one without blanks. */
const fileNames = /"([^"\n]{1,300})"|'([^'\n]{1,300})'|`([^`\n]{1,300})`|[^\s"'`=>(),;]{1,300}/g;
const ending = /\.[a-z\d]{1,8}$/i;

/**
 * Which file a turn means by a name: the one that it has written, wherever that lies, and nothing when it wrote several of that
 * name. Any other name is a path from the workspace.
 */
export function filesMeant(services: Services, runId: string | undefined): FileFinder {
  const { workspace } = services.paths;
  let written: string[] | undefined;
  return (name) => {
    if (!runId || !ending.test(name) || name.includes('://')) return existingPath(workspace, name);
    written ??= writtenFiles(services, runId);
    const [path, another] = written.filter((path) => path.endsWith(sep + name));
    return another ? undefined : (path ?? existingPath(workspace, name));
  };
}

/** The files that a turn's steps name and that have changed since it began. */
function writtenFiles(services: Services, runId: string): string[] {
  const since = services.runs.get(runId)?.startedAt ?? Infinity;
  const workspace = resolve(services.paths.workspace) + sep;
  const home = folderOfRun(services, runId);
  const texts = services.runs.shortTexts(runId);

  let lookUps = 0;
  const statsOf = (path: string): Stats | undefined =>
    path.startsWith(workspace) && ++lookUps <= maxLookUps ? statSync(path, { throwIfNoEntry: false }) : undefined;
  const entered = texts.flatMap((text) =>
    [...text.matchAll(folderChange)].map((match) => match.slice(1).find(Boolean)),
  );
  const folders = [...new Set([home, ...entered.map((folder = '') => resolve(home, folder))])].slice(0, maxFolders);

  const named = texts.flatMap((text) => [
    text,
    ...[...text.matchAll(fileNames)].map(([whole, ...quoted]) => quoted.find(Boolean) ?? whole.replace(/[.:!?]+$/, '')),
  ]);
  const paths = [...new Set(named.filter((name) => ending.test(name) && name.length <= 300))].flatMap((name) =>
    folders.map((folder) => asOnDisk(resolve(folder, name))),
  );
  return [...new Set(paths)].filter((path) => {
    const stats = statsOf(path);
    return stats?.isFile() && stats.mtimeMs >= since;
  });
}
