import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import type { Log } from '../../../machine/log/log.ts';
import { type LostRows, rescueDatabase } from '../../backup/database-program.ts';
import { lostRows } from '../../backup/restore/lost-rows.ts';
import { forgetPlace } from '../../backup/restore/moved-data.ts';
import { MediaRepo } from '../../media/media-repo.ts';
import { countOn } from '../../numbers/stores/given-before.ts';
import { isOfNewerApp } from '../../storage/data-file/open-data-file.ts';
import { UpgradeError } from '../../storage/data-file/upgrade-error.ts';
import { type DataPaths, databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { noteLostRecords } from '../../sync/records/lost-records.ts';
import { pruneRepairCopies, replaceDataFile } from './put-copy-back.ts';

const noRoomText = 'Part of the data file is damaged. Saving the rest takes as much room again as the file has.';

/**
 * Puts all that can still be read of a damaged data file in its place, and keeps the damaged one beside it. When that
 * fails, the file stays as it is. A full disk ends the start: with some room the rescue brings back more than any backup.
 */
export async function rescueData(paths: DataPaths, log: Log, now = Date.now()): Promise<void> {
  if (isOfNewerApp(databaseFile(paths))) return;
  let lost: LostRows = {};
  try {
    const kept = await replaceDataFile(paths.data, now, async (next) => {
      lost = await rescueDatabase(paths, databaseFile(paths), next);
      if ('meta' in lost) throw new Error('nothing tells its schema');
      fitRescued(next, databaseFile(paths), lost, now);
    });
    pruneRepairCopies(paths.data, kept);
    log.warn('damaged data rescued', { lost, kept });
  } catch (error) {
    const { cause } = error as Error;
    const reason = errorText(cause ?? error);
    log.error('damaged data not rescued', { error: reason });
    if (/ENOSPC|SQLITE_FULL/.test(reason)) throw new UpgradeError('disk_full', noRoomText, { cause: error });
  }
}

function fitRescued(file: string, damaged: string, lost: LostRows, now: number): void {
  const db = new Database(file);
  try {
    forgetPlace(db);
    if (Object.keys(lost).length === 0) return;
    countOn(db, damaged, now);
    new KvStore(db).set(...lostRows, lost, now);
    noteLostRecords(db, now);
    // Data from before an update may have no such list yet.
    attempt(() => new MediaRepo(db).keepWithoutLine(now));
  } finally {
    db.close();
  }
}
