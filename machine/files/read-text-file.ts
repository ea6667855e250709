import { closeSync, lstatSync, openSync, readSync, type Stats } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { attempt } from '../../common/attempt.ts';
import { systemErrorCode } from '../../common/errors.ts';
import { normalizeText } from '../../common/text/normalize-text.ts';
import { isHeldFile } from './held-files.ts';

export interface TextLimits {
  maxBytes: number;
  /** Of the normalised text. */
  maxChars?: number;
}

export type ReadProblem = 'unreadable' | 'too-large' | 'not-text';

export type ReadResult =
  | { kind: 'ok'; text: string; sig: string }
  | { kind: 'missing' }
  | { kind: 'problem'; problem: ReadProblem; sig: string };

const chunkBytes = 64 * 1024;
const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

export function fileSig(status: Pick<Stats, 'mtimeMs' | 'size'>): string {
  return `${Math.round(status.mtimeMs * 1000)}:${status.size}`;
}

/** The signature of the file itself, links not followed; nothing when it cannot be had. */
export function sigOf(path: string): string | undefined {
  const status = attempt(() => lstatSync(path, { throwIfNoEntry: false }));
  return status && fileSig(status);
}

export function isMissingFile(error: unknown): boolean {
  const code = systemErrorCode(error);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

/** What a failed status call says about its file. */
export function failedStatus(error: unknown): ReadResult {
  return isMissingFile(error) ? { kind: 'missing' } : problem('unreadable', 'error');
}

/** Never throws: the result says why a file cannot be used. Symbolic links are not followed. */
export function readTextFile(path: string, limits: TextLimits, status?: Stats): ReadResult {
  try {
    status ??= lstatSync(path);
  } catch (error) {
    return failedStatus(error);
  }
  const sig = fileSig(status);
  try {
    return (
      statusProblem(path, status, limits) ??
      decode(readAtMost(path, limits.maxBytes + 1, status.size), limits, sig, 'not-text')
    );
  } catch {
    return problem('unreadable', sig);
  }
}

export async function readTextFileAsync(path: string, limits: TextLimits): Promise<ReadResult> {
  let status: Stats;
  try {
    status = await lstat(path);
  } catch (error) {
    return failedStatus(error);
  }
  const sig = fileSig(status);
  try {
    return statusProblem(path, status, limits) ?? decode(await readFile(path), limits, sig, 'unreadable');
  } catch {
    return problem('unreadable', sig);
  }
}

function problem(problem: ReadProblem, sig: string): ReadResult {
  return { kind: 'problem', problem, sig };
}

function statusProblem(path: string, status: Stats, limits: TextLimits): ReadResult | undefined {
  if (!status.isFile() || isHeldFile(path, status)) return problem('unreadable', fileSig(status));
  return status.size > limits.maxBytes ? problem('too-large', fileSig(status)) : undefined;
}

/** The file may have grown since its status was taken, so the limit holds for the reading too. */
function readAtMost(path: string, limit: number, expected: number): Buffer {
  const file = openSync(path, 'r');
  try {
    const chunks: Buffer[] = [];
    // Mostly small files are read, thousands of them in a row: one byte more than expected shows the end at once.
    for (let left = limit, size = expected + 1; left > 0; size = chunkBytes) {
      const chunk = Buffer.allocUnsafe(Math.min(left, size));
      const count = readSync(file, chunk);
      chunks.push(chunk.subarray(0, count));
      left -= count;
      if (count < chunk.length) break;
    }
    return Buffer.concat(chunks);
  } finally {
    closeSync(file);
  }
}

function decode(bytes: Buffer, limits: TextLimits, sig: string, ifNotUtf8: ReadProblem): ReadResult {
  if (bytes.length > limits.maxBytes) return problem('too-large', sig);
  if (bytes.includes(0)) return problem('not-text', sig);
  try {
    const text = normalizeText(strictUtf8.decode(bytes));
    return text.length > (limits.maxChars ?? Infinity) ? problem('too-large', sig) : { kind: 'ok', text, sig };
  } catch {
    return problem(ifNotUtf8, sig);
  }
}
