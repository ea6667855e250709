import { isAbsolute, relative, resolve } from 'node:path';

/** A relative path is taken inside the workspace. One that leads out of it stays relative, and is refused later. */
export function contactStopPath(path: string, workspace: string | undefined): string {
  if (!workspace || isAbsolute(path) || /^([a-z]:[\\/]|[\\/]{2})/i.test(path)) return path;
  const resolved = resolve(workspace, path.replaceAll('\\', '/'));
  const inside = relative(workspace, resolved);
  return inside && !/^\.\.([\\/]|$)/.test(inside) && !isAbsolute(inside) ? resolved : path;
}
