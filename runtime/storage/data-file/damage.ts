import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';

const pattern = /malformed|not a database|file is encrypted|SQLITE_(?:CORRUPT|NOTADB)/i;

export class DamagedData extends Error {}

/** Whether the failure says that the data file itself is damaged. */
export function isDamage(failure: unknown): boolean {
  // "malformed JSON" is about one cell: calling the whole file unreadable would offer the wrong repair.
  return failure instanceof DamagedData || pattern.test(errorText(failure).replace(/malformed JSON/gi, ''));
}

/** While it stands, the next start rescues what can still be read. */
const markFile = (dataDir: string) => join(dataDir, 'damaged.json');

export function markDamaged(dataDir: string): void {
  attempt(() => writeFileSync(markFile(dataDir), '{}\n', { mode: 0o600 }));
}

export function isMarkedDamaged(dataDir: string): boolean {
  return existsSync(markFile(dataDir));
}

/** The data file is another one now. */
export function clearDamageMark(dataDir: string): void {
  attempt(() => rmSync(markFile(dataDir), { force: true }));
}
