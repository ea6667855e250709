import { realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';

/** Where a path really leads, links followed as far as it exists. */
export function resolveRealPath(path: string, base = '.'): string {
  const absolute = resolve(base, path.replace(/^\\\\[?.]\\UNC\\/i, '\\\\').replace(/^\\\\[?.]\\(?=[a-z]:)/i, ''));
  const missing: string[] = [];
  for (let existing = absolute; existing !== dirname(existing); existing = dirname(existing)) {
    try {
      return join(realpathSync.native(existing), ...missing);
    } catch {
      missing.unshift(basename(existing));
    }
  }
  return absolute;
}

/** Whether the path is the folder or lies inside it. */
export function pathWithin(folder: string, path: string): boolean {
  const way = relative(resolveRealPath(folder), resolveRealPath(path));
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
}
