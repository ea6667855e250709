import { readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';

/** The paths that the shell puts in the place of one with wildcards. In a folder's name they are left to the shell. */
export function namesMatching(path: string): string[] | undefined {
  const [folder, pattern] = [dirname(path), basename(path)];
  if (/[*?[]/.test(folder) || pattern.includes('[')) return undefined;
  const [head = '', ...pieces] = pattern
    .replace(/[.+^${}()|\]\\]/g, '\\$&')
    .replaceAll('?', '.')
    .split(/\*+/);
  const last = pieces.pop();
  // Each piece is looked for once, or a name could keep a pattern with many stars busy for ever.
  const middle = pieces.map((piece, at) => `(?=(.*?${piece}))\\${at + 1}`).join('');
  const whole = new RegExp(`^${head}${middle}${last === undefined ? '' : `.*${last}`}$`, 'su');
  // Some shells count the folder above among the hidden names.
  const names = ['..', ...(attempt(() => readdirSync(folder)) ?? [])];
  const isShown = (name: string) => pattern.startsWith('.') || !name.startsWith('.');
  const found = names.filter((name) => isShown(name) && whole.test(name));
  // Where nothing matches, the word stays as it is.
  return (found.length > 0 ? found : [pattern]).map((one) => join(folder, one));
}
