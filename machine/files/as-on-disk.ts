import { lstatSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';

/**
 * An absolute path as its disk spells it. The "ü" of a name that was made on a Mac may be two characters there, and one where
 * somebody types it. Every path that a person or an agent wrote comes through here; a name that is there as written counts.
 */
export function asOnDisk(path: string): string {
  if (isPlain(path) || isThere(path) || dirname(path) === path) return path;
  const folder = asOnDisk(dirname(path));
  const name = basename(path);
  const forms = isPlain(name) ? [] : [name, name.normalize('NFC'), name.normalize('NFD')];
  return join(folder, forms.find((form) => isThere(join(folder, form))) ?? name);
}

function isPlain(text: string): boolean {
  return /^[\x00-\x7f]*$/.test(text);
}

function isThere(path: string): boolean {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false })) !== undefined;
}
