import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { asObject, asObjects, trimmed } from '../../../common/json.ts';
import { diskOf } from '../../../machine/files/lost-folder.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

/** The folders that lines and notes name by their full paths. */
export interface Places {
  workspace: string;
  data: string;
  home: string;
  /** The workspace was named for that start alone. */
  isGiven?: boolean;
  /** On which the workspace lies. Not in older notes. */
  disk?: string;
}

const most = 20;
const placesFile = (dataDir: string) => join(dataDir, 'places.json');

/** Where the company was at each start on this PC, the last one first. */
export function formerPlaces(dataDir: string): Places[] {
  return asObjects(asObject(readJsonFile(placesFile(dataDir))).places).flatMap((each) => {
    const [workspace, data, home] = [each.workspace, each.data, each.home].map(trimmed);
    const disk = trimmed(each.disk) || undefined;
    return workspace && data && home ? { workspace, data, home, isGiven: each.isGiven === true, disk } : [];
  });
}

export function notePlaces({ workspace, data, home, isGiven = false }: Omit<Places, 'disk'>): void {
  const here = { workspace, data, home, isGiven, disk: diskOf(workspace) };
  const former = formerPlaces(here.data);
  const isHere = (each: Places) => each.isGiven === isGiven && keys.every((key) => each[key] === here[key]);
  if (former[0] && isHere(former[0]) && former[0].disk === here.disk) return;
  const places = [here, ...former.filter((each) => !isHere(each))].slice(0, most);
  writeFileAtomic(placesFile(here.data), `${JSON.stringify({ places }, null, 2)}\n`);
}

/** The workspace may lie in the data folder, and both in the home folder. */
const keys = ['workspace', 'data', 'home'] as const;

/** What a line from before names in a folder that has another name now. */
export function movedPath(path: string, here: Places): string {
  if (existsSync(path)) return path;
  for (const former of formerPlaces(here.data)) {
    for (const key of keys) {
      if (former[key] === here[key] || !`${path}${sep}`.startsWith(former[key] + sep)) continue;
      const moved = join(here[key], relative(former[key], path));
      if (existsSync(moved)) return moved;
    }
  }
  return path;
}
