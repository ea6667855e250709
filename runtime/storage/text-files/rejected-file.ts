import { renameSync } from 'node:fs';
import { extname } from 'node:path';

/** Where a person's text is kept when the app cannot use it: `settings.json` gives `settings.rejected.json`. */
export function rejectedPath(file: string): string {
  const extension = extname(file);
  return `${file.slice(0, file.length - extension.length)}.rejected${extension}`;
}

export function isRejectedFile(name: string): boolean {
  return /\.rejected(\.[^./\\]+)?$/.test(name);
}

/** Keeps an unusable file under its rejected name before a new one takes its place. Says whether that worked. */
export function moveAside(file: string): boolean {
  try {
    renameSync(file, rejectedPath(file));
    return true;
  } catch {
    return false;
  }
}
