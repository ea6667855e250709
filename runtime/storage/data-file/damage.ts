import { closeSync, existsSync, fstatSync, openSync, readSync, rmSync, writeFileSync } from 'node:fs';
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

/**
 * Whether the file is shorter than its first page says. A crash can leave that, too: then the missing pages are in the log
 * beside it, and the data is whole.
 */
export function isShort(file: string): boolean {
  const header = Buffer.alloc(100);
  const handle = attempt(() => openSync(file, 'r'));
  if (handle === undefined) return false;
  try {
    readSync(handle, header, 0, header.length, 0);
    if (!header.toString('latin1').startsWith('SQLite')) return false;
    // 1 stands for 65,536, which is too much for its two bytes.
    const pageBytes = header.readUInt16BE(16) === 1 ? 65_536 : header.readUInt16BE(16);
    return fstatSync(handle).size < header.readUInt32BE(28) * pageBytes;
  } finally {
    closeSync(handle);
  }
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
