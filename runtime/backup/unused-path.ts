import { lstatSync } from 'node:fs';

/** The path itself, or with the first number from 2 on under which nothing stands. */
export function unusedPath(path: string): string {
  for (let n = 1; ; n++) {
    const free = n === 1 ? path : `${path}-${n}`;
    if (!isThere(free)) return free;
  }
}

/** A link counts, wherever it leads. */
export function isThere(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
