import { statSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { readFileSync } from './open-file.ts';
import type { ReadProblem } from './read-text-file.ts';

const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** A file from outside the data folder. Unlike `readTextFile` it follows links and leaves the text as it is. */
export function readTextCapped(
  file: string,
  maxBytes: number,
): { text: string; size: number; mtime: number } | ReadProblem {
  const status = attempt(() => statSync(file));
  if (!status?.isFile()) return 'unreadable';
  if (status.size > maxBytes) return 'too-large';
  const bytes = attempt(() => readFileSync(file));
  if (!bytes) return 'unreadable';
  if (bytes.length > maxBytes) return 'too-large';
  const text = bytes.includes(0) ? undefined : attempt(() => strictUtf8.decode(bytes));
  return text === undefined ? 'not-text' : { text, size: bytes.length, mtime: Math.round(status.mtimeMs) };
}
