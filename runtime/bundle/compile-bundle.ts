import { readFileSync } from 'node:fs';
import { compileFunction } from 'node:vm';

/** Makes a function of the built runtime. V8 ignores a cache that another version of it made, and compiles anew. */
export function compileBundle(file: string, cachedData?: Buffer) {
  return compileFunction(readFileSync(file, 'latin1'), ['require', 'moduleUrl'], {
    filename: file,
    cachedData,
    produceCachedData: !cachedData,
  });
}
