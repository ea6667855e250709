import { posix, win32 } from 'node:path';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { pathParts } from '../../../../machine/files/path-keys.ts';

const maxParts = 3;
const maxChars = 60;

/** A path as seen from the first root that holds it; else its end. */
export function shortPath(path: string, roots: readonly string[], platform = process.platform): string {
  const parts = pathParts(path);
  const inside = roots.map((root) => root && pathInside(root, path, platform)).find(Boolean);
  const short = (inside || (parts.length > maxParts ? `…/${parts.slice(-maxParts).join('/')}` : path)).replaceAll(
    '\\',
    '/',
  );
  return short.length > maxChars ? `…${lastChars(short, maxChars - 1)}` : short;
}

/** The way from a folder down to a path; empty when the path lies elsewhere or is the folder itself. */
export function pathInside(folder: string, path: string, platform = process.platform): string {
  const { relative, isAbsolute } = platform === 'win32' ? win32 : posix;
  const way = relative(folder, path);
  return way.startsWith('..') || isAbsolute(way) ? '' : way;
}
