import { resolve, sep } from 'node:path';
import { attempt } from '../../common/attempt.ts';

/** The file under `root` that a URL path names; nothing for a hidden one or a way out. */
export function safePath(root: string, urlPath: string, fallback = 'index.html'): string | undefined {
  const name = attempt(() => decodeURIComponent(urlPath))?.replace(/^\/+/, '');
  if (name === undefined || /[\0\\]|(^|\/)\./.test(name)) return undefined;
  const path = resolve(root, name || fallback);
  return path === root || path.startsWith(root + sep) ? path : undefined;
}
