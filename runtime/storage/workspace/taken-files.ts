import { existsSync } from 'node:fs';
import { join, sep } from 'node:path';
import { samePath } from '../../../machine/files/path-keys.ts';
import type { DataPaths } from '../data-paths.ts';
import type { KvStore } from '../kv-store.ts';
import { homeWorkspace } from './choose-workspace.ts';

/** What a company used in the folder that it once shared with others. Its paths start there. */
export interface Taken {
  paths: string[];
  /** Not copied yet. */
  left: string[];
}

const place = ['workspace', 'taken'] as const;

export function readTaken(kv: KvStore): Taken | undefined {
  return kv.get<Taken>(...place);
}

export function keepTaken(kv: KvStore, taken: Taken, now: number): void {
  kv.set(...place, taken, now);
}

interface Needs {
  kv: KvStore;
  paths: DataPaths;
  outside: { home: string };
}

export function hasTakenFiles({ kv }: Pick<Needs, 'kv'>): boolean {
  return (readTaken(kv)?.paths.length ?? 0) > 0;
}

/** The company's copy of a file that a line from before still names in the shared folder. */
export function takenCopy({ kv, paths, outside }: Needs, path: string): string {
  const from = homeWorkspace(outside.home);
  if (samePath(from, paths.workspace) || !path.startsWith(from + sep)) return path;
  const inside = path.slice(from.length + 1);
  const isTaken = readTaken(kv)?.paths.some((each) => `${inside}${sep}`.startsWith(each + sep));
  const copy = join(paths.workspace, inside);
  return isTaken && existsSync(copy) ? copy : path;
}
