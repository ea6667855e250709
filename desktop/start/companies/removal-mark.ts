import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { asNumber, asObject, trimmed } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { removalMark } from '../../../machine/companies/companies.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';

const maxName = 80;

export function isRemoved(folder: string): boolean {
  return existsSync(join(folder, removalMark));
}

export function markRemoved(folder: string, name: unknown): void {
  const label = firstChars(trimmed(name), maxName);
  if (isRemoved(folder)) return;
  const mark = { at: Date.now(), ...(label && { name: label }) };
  writeFileAtomic(join(folder, removalMark), `${JSON.stringify(mark)}\n`);
}

export function takeBack(folder: string): void {
  rmSync(join(folder, removalMark), { force: true });
}

export function readRemovalMark(folder: string): { at?: number; name?: string } {
  const { at, name } = asObject(readJsonFile(join(folder, removalMark)));
  return { at: asNumber(at), name: firstChars(trimmed(name), maxName) || undefined };
}
