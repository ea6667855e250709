import { lstatSync, renameSync } from 'node:fs';
import { extname, join, parse } from 'node:path';
import { isThere } from '../../../machine/files/is-there.ts';

/** Where a person's text is kept when the app cannot use it: `settings.json` gives `settings.rejected.json`. */
export function rejectedPath(file: string): string {
  const extension = extname(file);
  return `${file.slice(0, file.length - extension.length)}.rejected${extension}`;
}

export function isRejectedFile(name: string): boolean {
  return /\.rejected(\.[^./\\]+)?$/.test(name);
}

const maxEarlier = 20;

/** The rejected name, once the text that was kept there before has another one: `settings (2).rejected.json`. */
export function freeRejectedPath(file: string): string {
  const path = rejectedPath(file);
  const { dir, name, ext } = parse(file);
  const earlier = lstatSync(path, { throwIfNoEntry: false });
  for (let nth = 2; earlier?.isFile() && nth <= maxEarlier; nth++) {
    const other = join(dir, `${name} (${nth}).rejected${ext}`);
    if (isThere(other)) continue;
    renameSync(path, other);
    break;
  }
  return path;
}

/** Keeps an unusable file under its rejected name before a new one takes its place. Says whether that worked. */
export function moveAside(file: string): boolean {
  try {
    renameSync(file, freeRejectedPath(file));
    return true;
  } catch {
    return false;
  }
}
