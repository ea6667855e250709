import { statSync } from 'node:fs';
import { basename, normalize, resolve, sep } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { withoutEnd } from '../../common/text/without-end.ts';
import { asOnDisk } from '../../machine/files/as-on-disk.ts';
import type { Services } from '../services.ts';
import { existingPath, type FileFinder } from './absolutize-links.ts';
import { folderOfRun } from './paths/folder-of-run.ts';

const maxFolders = 10;
/** Of one name, the newest mentions. */
const maxMentions = 100;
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
  let written: ((name: string) => string[]) | undefined;
  return (name) => {
    if (!runId || !ending.test(name) || name.includes('://')) return existingPath(workspace, name);
    written ??= writtenFiles(services, runId);
    const [path, ...others] = written(name);
    if (path && others.length === 0) return path;
    const fromWorkspace = existingPath(workspace, name);
    const isPath = /[\\/]/.test(name) && [path, ...others].includes(fromWorkspace);
    return !path || isPath ? fromWorkspace : undefined;
  };
}

/** Finds the files of a name that a turn's steps mention and that have changed since it began. */
function writtenFiles(services: Services, runId: string): (name: string) => string[] {
  const since = services.runs.get(runId)?.startedAt ?? Infinity;
  const workspace = resolve(services.paths.workspace) + sep;
  const home = folderOfRun(services, runId);
  const texts = services.runs.shortTexts(runId).map(composed);
  const entered = texts.flatMap((text) =>
    [...text.matchAll(folderChange)].map((match) => match.slice(1).find(Boolean)),
  );
  const folders = [...new Set([home, ...entered.map((folder = '') => resolve(home, folder))])].slice(0, maxFolders);

  const isWritten = (path: string) => {
    const stats = attempt(() => statSync(path, { throwIfNoEntry: false }));
    return stats?.isFile() === true && stats.mtimeMs >= since;
  };
  return (name) => {
    const [file, end] = [basename(name), sep + normalize(name)].map(composed) as [string, string];
    const paths = new Set<string>();
    // Listings name files by the ten thousand: only those that are asked for are looked at.
    for (const text of texts) {
      if (paths.size >= maxMentions) break;
      if (text.includes(file)) for (const path of pathsIn(text)) if (path.endsWith(file)) paths.add(path);
    }
    const meant = [...paths].flatMap((path) => folders.map((folder) => resolve(folder, path)));
    const inWorkspace = meant.filter((path) => path.startsWith(workspace) && composed(path).endsWith(end));
    return [...new Set(inWorkspace.map(asOnDisk))].filter(isWritten);
  };
}

function pathsIn(text: string): string[] {
  const named = [...text.matchAll(fileNames)];
  const paths = named.map(([whole, ...quoted]) => quoted.find(Boolean) ?? withoutEnd(whole, /[.:!?]/));
  return [text, ...paths].filter((path) => path.length <= 300);
}

/** A Mac spells "ü" with two characters. */
function composed(text: string): string {
  return text.normalize('NFC');
}
