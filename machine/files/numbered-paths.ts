import { extname, join } from 'node:path';
import { isThere } from './is-there.ts';

/** Of one name, on nearly every file system. Letters of most scripts take two or three. */
const maxBytes = 255;
const longestEnding = 20;

interface Named {
  /** Its name has no ending, whatever dots stand in it. */
  isFolder?: boolean;
}

/** A name cut to what a disk takes. Its ending stays, since that says what opens it, and `mark` stands before it. */
export function fitName(name: string, { isFolder = false, mark = '' }: Named & { mark?: string } = {}): string {
  const found = isFolder ? '' : extname(name);
  const ending = Buffer.byteLength(found) > longestEnding ? '' : found;
  const letters = [...name.slice(0, name.length - ending.length)];
  let left = maxBytes - Buffer.byteLength(mark + ending);
  const end = letters.findIndex((letter) => (left -= Buffer.byteLength(letter)) < 0);
  return (end < 0 ? letters : letters.slice(0, end)).join('') + mark + ending;
}

/** "a.txt", "a (2).txt" and so on without end: never over what is there. */
export function* numberedPaths(dir: string, name: string, { isFolder }: Named = {}): Generator<string, never> {
  for (let nth = 1; ; nth++) yield join(dir, fitName(name, { isFolder, mark: nth === 1 ? '' : ` (${nth})` }));
}

/** The first of them under which nothing stands. */
export function freePath(dir: string, name: string, kind: Named = {}): string {
  const paths = numberedPaths(dir, name, kind);
  let path = paths.next().value;
  while (isThere(path)) path = paths.next().value;
  return path;
}
