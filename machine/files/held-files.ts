import { type BigIntStats, type Stats, statSync } from 'node:fs';
import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';

/** An open SQLite database, as its library has it. */
interface Connection {
  readonly open: boolean;
}

interface Held {
  connection: WeakRef<Connection>;
  paths: string[];
  /** What was found at those paths. */
  files: (BigIntStats | undefined)[];
}

const held = new Set<Held>();

/**
 * Says that this process has locks on these files until the connection is closed or dropped. One that is not there yet may
 * be made later, as SQLite does with those beside a new database; from then on it stays the same.
 */
export function noteHeldFiles(connection: Connection, paths: string[]): void {
  held.add({ connection: new WeakRef(connection), paths, files: paths.map(statusOf) });
}

/**
 * Whether this process has a lock on the file, under whatever name. The system drops the lock as soon as this process closes
 * the file anywhere, and another program may then damage the data. `seen` is what the caller knows of the file already, to
 * save a look at it.
 */
export function isHeldFile(path: string, seen?: Pick<Stats, 'ino'>): boolean {
  const files = heldFiles();
  // A number is too short for some inodes, so that two may look alike.
  if (seen && !files.some(({ ino }) => Number(ino) === seen.ino)) return false;
  const file = statusOf(path);
  return file !== undefined && files.some(({ ino, dev }) => ino === file.ino && dev === file.dev);
}

export function refuseHeldFile(path: string, seen?: Pick<Stats, 'ino'>): void {
  if (!isHeldFile(path, seen)) return;
  throw new OstrelError('forbidden', `${path} is part of the running company's database and cannot be opened here.`);
}

function heldFiles(): BigIntStats[] {
  const found: BigIntStats[] = [];
  for (const one of held) {
    if (one.connection.deref()?.open)
      found.push(...one.paths.flatMap((path, n) => (one.files[n] ??= statusOf(path)) ?? []));
    else held.delete(one);
  }
  return found;
}

function statusOf(path: string): BigIntStats | undefined {
  return attempt(() => statSync(path, { bigint: true, throwIfNoEntry: false }));
}
