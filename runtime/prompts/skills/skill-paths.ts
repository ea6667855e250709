import { lstatSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';

const safePart = /^[\w.-][\w. -]{0,99}$/;
const windowsDevice = /^(?:con|prn|aux|nul|com\d|lpt\d)(?: *\.|$)/i;

/** A relative path that means the same, and stays inside its folder, on every system. */
export function isSafeSkillPath(path: string): boolean {
  const isSafe = (part: string) => safePart.test(part) && !/[. ]$/.test(part) && !windowsDevice.test(part);
  return path.length <= 240 && path.split('/').every(isSafe);
}

export function refuseUnsafeSkillPath(path: string): void {
  if (!isSafeSkillPath(path)) throw new Error('Skill contains an unsafe file path.');
}

/** Every other file of a skill counts as a script. */
export function isDocumentFile(path: string): boolean {
  return /\.(?:md|txt|json|ya?ml|toml|csv)$/i.test(path) && !/(?:^|\/)scripts\//i.test(path);
}

export function nonDocuments(paths: readonly string[]): string[] {
  return paths.filter((path) => !isDocumentFile(path));
}

/** A stranger's file may be neither hidden nor a skill of its own. */
export function mayLieBesideSkill(path: string): boolean {
  return !/(?:^|\/)(?:\.|skill\.md$)/i.test(path);
}

/** Whether the path, or a folder between `base` and it, is a link. `base` itself may lie behind one. */
export function hasLinkBelow(base: string, path: string): boolean {
  const top = resolve(base);
  for (let step = resolve(path); step !== top && step !== dirname(step); step = dirname(step)) {
    if (attempt(() => lstatSync(step))?.isSymbolicLink()) return true;
  }
  return false;
}

export function refuseLinkedParents(base: string, path: string): void {
  if (hasLinkBelow(base, path)) throw new Error('The skill folder or a parent is a link.');
}
