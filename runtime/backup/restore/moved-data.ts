import { statfsSync, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import type { Database } from '../../storage/database.ts';
import { noteGap } from '../../storage/gap-in-records.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { countFarOn } from '../../storage/numbers/given-before.ts';
import { forgetIdentity } from './keep-identity.ts';

/** Where a data file lay when it was last opened. What is not known is left out. */
interface Place {
  machine?: string;
  inode?: string;
}

const place = ['data', 'place'] as const;

/** FAT, exFAT, SMB, CIFS, FUSE: Linux gives their files other numbers each time that the disk is connected. */
const renumbered = new Set([0x4d44, 0x2011bab0, 0xfe534d42, 0xff534d42, 0x65735546]);

/**
 * Others than the app may have put this data file here, such as the system's own backup or who has copied the folder. Then it
 * may be older than what linked PCs know of it, or go on elsewhere too. A file that is still the same one tells nothing of
 * that, wherever its disk is connected, and neither does a machine without an id.
 */
export function followMovedData(
  db: Database,
  { file, machine, usedAt, now }: { file: string; machine?: string; usedAt: number; now: number },
): 'here' | 'replaced' | 'copied' {
  const kv = new KvStore(db);
  const before = kv.get<Place>(...place);
  const here: Place = { machine, inode: attempt(() => inodeOf(file)) };
  const isSame = !before?.inode || !here.inode || before.inode === here.inode;
  if (isSame && before && before.inode === here.inode && before.machine === machine) return 'here';
  return db.tx(() => {
    kv.set(...place, here, now);
    if (isSame) return 'here';
    countFarOn(db, now);
    if (!machine || !before?.machine || before.machine === machine) return 'replaced';
    noteGap(db, { from: usedAt, to: now });
    forgetIdentity(db);
    return 'copied';
  });
}

/** Whether a copy on another machine would have been told from the data file itself. */
export function isKnownMachine(kv: KvStore): boolean {
  return kv.get<Place>(...place)?.machine !== undefined;
}

/** For a data file that the app itself puts in place, and that has counted on as far as it has to. */
export function forgetPlace(db: Database): void {
  attempt(() => new KvStore(db).delete(...place));
}

/** For a copy that the app itself is about to put in the place of the file: what was known of the file holds for it too. */
export function movePlace(db: Database, file: string, copy: string): void {
  const kv = new KvStore(db);
  const before = kv.get<Place>(...place);
  const inode = before?.inode && inodeOf(file);
  if (inode && before.inode === inode)
    kv.set(...place, { ...before, inode: inodeOf(copy) }, Math.floor(statSync(file).mtimeMs));
}

function inodeOf(file: string): string | undefined {
  if (process.platform === 'linux' && renumbered.has(statfsSync(file).type)) return undefined;
  const { ino } = statSync(file, { bigint: true });
  return ino > 0n ? String(ino) : undefined;
}
