import { existsSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { asObject, asObjects, trimmed } from '../../../common/json.ts';
import { diskOf, lossOf } from '../../../machine/files/lost-folder.ts';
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
  /** Somebody moved or removed the workspace while the company was at work. */
  isTaken?: boolean;
}

const most = 20;
const placesFile = (dataDir: string) => join(dataDir, 'places.json');

/** Where the company was at each start on this PC, the last one first. */
export function formerPlaces(dataDir: string): Places[] {
  return asObjects(asObject(readJsonFile(placesFile(dataDir))).places).flatMap((each) => {
    const [workspace, data, home] = [each.workspace, each.data, each.home].map(trimmed);
    const disk = trimmed(each.disk) || undefined;
    const [isGiven, isTaken] = [each.isGiven === true, each.isTaken === true || undefined];
    return workspace && data && home ? { workspace, data, home, isGiven, disk, isTaken } : [];
  });
}

export function notePlaces({ workspace, data, home, isGiven = false }: Omit<Places, 'disk' | 'isTaken'>): void {
  const here = { workspace, data, home, isGiven, disk: diskOf(workspace) };
  const former = formerPlaces(here.data);
  const isHere = (each: Places) => each.isGiven === isGiven && keys.every((key) => each[key] === here[key]);
  if (former[0] && isHere(former[0]) && former[0].disk === here.disk && !former[0].isTaken) return;
  write([here, ...former.filter((each) => !isHere(each))]);
}

/** Its disk isn't connected, or it was removed: then work that was kept there is not gone for good. */
export function isWorkspaceAway({ workspace, data }: Pick<Places, 'workspace' | 'data'>): boolean {
  const noted = formerPlaces(data).find((each) => each.workspace === workspace);
  const loss = lossOf({ folder: workspace, disk: noted?.disk ?? diskOf(workspace) });
  return loss !== undefined && loss !== 'emptied';
}

/** As the runtime ends: the next start can't tell a workspace that was moved from one in a home folder that begins empty. */
export function noteTakenWorkspace({ workspace, data }: Pick<Places, 'workspace' | 'data'>): void {
  const [last, ...former] = formerPlaces(data);
  if (last?.workspace === workspace && !existsSync(workspace)) write([{ ...last, isTaken: true }, ...former]);
}

function write(places: readonly Places[]): void {
  const { data = '' } = places[0] ?? {};
  writeFileAtomic(placesFile(data), `${JSON.stringify({ places: places.slice(0, most) }, null, 2)}\n`);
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
