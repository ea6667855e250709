import { dirname, isAbsolute, relative, sep } from 'node:path';
import { pathParts } from '../../../machine/files/path-keys.ts';

/**
 * The relative text of a link that stays inside `root`, and nothing for one that leads out. `link` is its absolute
 * path. A ".." after a name is refused too: past another link it leads elsewhere than it reads.
 */
export function innerLinkText(root: string, link: string, target: string): string | undefined {
  const text = isAbsolute(target) ? relative(dirname(link), target) : target;
  const parts = pathParts(text).filter((part) => part !== '.');
  const up = parts.findIndex((part) => part !== '..');
  const climbs = up < 0 ? parts.length : up;
  const depth = pathParts(relative(root, dirname(link))).length;
  const staysInside = !isAbsolute(text) && climbs <= depth && !parts.slice(climbs).includes('..');
  return staysInside ? text || `.${sep}` : undefined;
}
