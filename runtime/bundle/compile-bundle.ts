import { readFileSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { compileFunction } from 'node:vm';
import { crc32 } from 'node:zlib';
import { attempt } from '../../common/attempt.ts';

const sumBytes = 4;

/** Makes a function of the built runtime, from the compile cache beside it where that one fits. */
export function compileBundle(file: string) {
  const code = readFileSync(file);
  const cachedData = attempt(() => checkedCache(readFileSync(`${file}.cache`), code));
  return compile(file, code, { cachedData });
}

export function writeBundleCache(file: string): void {
  const code = readFileSync(file);
  const { cachedData } = compile(file, code, { produceCachedData: true });
  if (cachedData) writeFileSync(`${file}.cache`, Buffer.concat([cachedData, checkSum(cachedData, code)]));
}

function compile(file: string, code: Buffer, options: { cachedData?: Buffer; produceCachedData?: boolean }) {
  return compileFunction(code.toString('latin1'), ['require', 'moduleUrl'], { filename: basename(file), ...options });
}

function checkedCache(cache: Buffer, code: Buffer): Buffer | undefined {
  const cachedData = cache.subarray(0, -sumBytes);
  return checkSum(cachedData, code).equals(cache.subarray(-sumBytes)) ? cachedData : undefined;
}

/**
 * V8 itself compares only its version and the length of the code. A damaged cache, or one made by a Node.js with other
 * patches to the same V8, crashes the process, and code edited at the same length would not run.
 */
function checkSum(cachedData: Buffer, code: Buffer): Buffer {
  const sum = Buffer.alloc(sumBytes);
  sum.writeUInt32LE(crc32(cachedData, crc32(code, crc32(`${process.version} ${process.arch}`))));
  return sum;
}
