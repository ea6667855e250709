import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { withoutEnd } from '../../common/text/without-end.ts';
import { asOnDisk } from './as-on-disk.ts';
import { liesWithin } from './platform.ts';

const maxLinks = 40;

/** Where a path really leads, links followed as far as it exists. A relative path is taken from `base`. */
export function resolveRealPath(path: string, base = '.'): string {
  return follow(absolutePath(path, base), maxLinks);
}

export function absolutePath(path: string, base: string): string {
  return asOnDisk(resolve(base, withoutLongPrefix(path)));
}

/**
 * Every place a path can mean. ".." after a link leads to one place for a program that tidies the path first,
 * and to another for one that hands it to the system as it is.
 */
export function realPathReadings(path: string, base: string): string[] {
  const tidied = resolveRealPath(path, base);
  if (sep !== '/' || !path.split(sep).includes('..')) return [tidied];
  return [...new Set([tidied, follow(pathFrom(base, path), maxLinks)])];
}

/** The path from the root, with all its readings: a ".." stays wherever it can have two. */
export function pathFrom(base: string, path: string): string {
  // On Windows "C:x" starts in a folder, yet cannot be put behind its name.
  if (sep !== '/') return absolutePath(path, base);
  return isAbsolute(path) ? path : `${resolve(base)}/${path}`;
}

/** Whether the path is the folder or lies inside it. */
export function pathWithin(folder: string, path: string): boolean {
  return realPathWithin(resolveRealPath(folder), resolveRealPath(path));
}

/** `pathWithin` for paths that are real already; it does not look at the disk. */
export function realPathWithin(folder: string, path: string): boolean {
  return liesWithin(folder, path, process.platform);
}

function withoutLongPrefix(path: string): string {
  return path.replace(/^\\\\[?.]\\UNC\\/i, '\\\\').replace(/^\\\\[?.]\\(?=[a-z]:)/i, '');
}

function follow(absolute: string, linksLeft: number): string {
  const missing: string[] = [];
  for (let existing = absolute; existing !== dirname(existing); existing = dirname(existing)) {
    // Looked at first, since a failing call costs many times as much.
    const entry = attempt(() => lstatSync(existing, { throwIfNoEntry: false }));
    const real = entry && attempt(() => realpathSync.native(existing));
    if (real !== undefined) return join(real, ...missing);
    // A link to nothing has no real path, yet a write through it makes the file at its far end.
    const target = entry?.isSymbolicLink() && linksLeft > 0 ? attempt(() => readlinkSync(existing)) : undefined;
    if (target !== undefined) {
      const farEnd = isAbsolute(target) ? target : `${dirname(existing)}${sep}${target}`;
      return follow([farEnd, ...missing].join(sep), linksLeft - 1);
    }
    missing.unshift(basename(existing));
  }
  return resolve(absolute);
}

// Characters that some disks leave out of a name.
const ignored = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

/** A name as it is taken by disks that leave out some letters, dots and spaces at its end, and streams behind a ":". */
export function plainName(name: string): string {
  return withoutEnd(name.replace(ignored, '').replace(/:.*$/, ''), /[. ]/);
}
