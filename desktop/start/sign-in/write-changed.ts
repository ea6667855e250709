import { readFileSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

/** Says whether the file had to change. */
export function writeChanged(file: string, lines: string[]): boolean {
  const text = lines.join('\n');
  if (attempt(() => readFileSync(file, 'utf8')) === text) return false;
  writeFileAtomic(file, text);
  return true;
}
