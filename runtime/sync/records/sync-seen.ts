import { parseStamp, stampSource } from '../../../common/stamps.ts';
import type { Database } from '../../storage/database.ts';

/** What each device has reported to hold: for every source of stamps, the highest counter. */
export class SyncSeen {
  constructor(private readonly db: Database) {}

  holds(device: number, stamp: string): boolean {
    const [source, counter] = [stampSource(stamp), parseStamp(stamp)?.counter];
    if (source === undefined || counter === undefined) return false;
    const sql = 'SELECT 1 FROM sync_seen WHERE device = ? AND src = ? AND c >= ?';
    return this.db.get(sql, [device, source, counter]) !== undefined;
  }
}
