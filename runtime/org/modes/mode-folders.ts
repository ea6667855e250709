import { readdirSync, realpathSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { Mode } from '../../../common/records/mode.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';
import { fileSig } from '../../../machine/files/read-text-file.ts';
import type { Log } from '../../../machine/log/log.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { isRejectedFile } from '../../storage/text-files/rejected-file.ts';

export interface ModeRoot {
  folder: string;
  source: Mode['source'];
}

export interface ModeFile {
  path: string;
  /** The file name without its extension. */
  key: string;
  source: Mode['source'];
  sig: string;
}

/** Agents write freely in the workspace; modes kept there would let them give themselves other rules and tools. */
export function companyModesFolder(paths: DataPaths, log: Log): string | undefined {
  const folder = join(realPath(paths.data), dataEntries.modes);
  if (!pathKey(join(folder, sep)).startsWith(pathKey(join(realPath(paths.workspace), sep)))) return folder;
  log.warn('user modes are off: the data folder lies inside the workspace', { folder });
  return undefined;
}

function realPath(path: string): string {
  return attempt(() => realpathSync(path)) ?? path;
}

/** In the order of their names; none when the folder cannot be read. */
export function listModeFiles({ folder, source }: ModeRoot): ModeFile[] {
  try {
    const names = readdirSync(folder).filter((name) => /^[^_].*\.md$/i.test(name) && !isRejectedFile(name));
    return names.sort().flatMap((name) => {
      const path = join(folder, name);
      const status = statSync(path, { throwIfNoEntry: false });
      return status ? { path, key: name.slice(0, -'.md'.length), source, sig: fileSig(status) } : [];
    });
  } catch {
    return [];
  }
}
