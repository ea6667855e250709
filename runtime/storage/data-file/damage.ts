import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText, systemErrorCode } from '../../../common/errors.ts';

/** SQLite's own words: a file of the person's may be called "malformed", and "malformed JSON" is about one cell. */
const pattern =
  /database disk image is malformed|malformed database schema|file is not a database|file is encrypted or|SQLITE_(?:CORRUPT|NOTADB)/;

export class DamagedData extends Error {}

/** Whether the failure says that the data file itself is damaged. */
export function isDamage(failure: unknown): boolean {
  return failure instanceof DamagedData || pattern.test(`${systemErrorCode(failure)} ${errorText(failure)}`);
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
