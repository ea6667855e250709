import { readFileSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { Script } from 'node:vm';
import { crc32 } from 'node:zlib';
import { attempt } from '../../common/attempt.ts';

const sumBytes = 4;

/** Compiles a script, by the compile cache beside it where that one fits. */
export function compileBundle(file: string): Script {
  const code = readFileSync(file);
  const cachedData = attempt(() => checkedCache(readFileSync(cacheOf(file)), code));
  return new Script(code.toString('latin1'), { filename: basename(file), cachedData });
}

/** The cache holds every function that has run by now. */
export function writeBundleCache(file: string, script: Script): void {
  const cachedData = script.createCachedData();
  writeFileSync(cacheOf(file), Buffer.concat([cachedData, checkSum(cachedData, readFileSync(file))]));
}

/** V8 takes no cache that was made under another limit. */
function cacheOf(file: string): string {
  const limits = process.execArgv.filter((flag) => flag.startsWith('--max-old-space-size'));
  return `${[file, ...limits].join('')}.cache`;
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
