import type { VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import type { Database } from '../../storage/database.ts';

/**
 * What each device has reported to hold: for every source of stamps, the highest counter. It never falls. So a PC says that it
 * holds a version only once that is stored and told on: it would never come again.
 */
export class SyncSeen {
  constructor(private readonly db: Database) {}

  of(device: number): VersionVector {
    const rows = this.db.all<{ src: string; c: number }>('SELECT src, c FROM sync_seen WHERE device = ?', [device]);
    return Object.fromEntries(rows.map(({ src, c }) => [src, c]));
  }

  all(): Record<string, VersionVector> {
    const devices = this.db.all<{ device: number }>('SELECT DISTINCT device FROM sync_seen ORDER BY device');
    return Object.fromEntries(devices.map(({ device }) => [device, this.of(device)]));
  }

  /** Whether anything rose. */
  raise(device: number, vector: VersionVector): boolean {
    const stored = this.of(device);
    const risen = Object.entries(vector).filter(([src, c]) => c > (stored[src] ?? 0));
    if (risen.length > 0)
      this.db.tx(() => {
        for (const [src, c] of risen) this.#raiseOne(device, src, c);
      });
    return risen.length > 0;
  }

  /** For a PC that was set back: it no longer holds what it did. */
  lower(device: number, source: string, counter: number): void {
    this.db.run('UPDATE sync_seen SET c = min(c, ?) WHERE device = ? AND src = ?', [counter, device, source]);
  }

  note(device: number, stamp: string): boolean {
    const [source, counter] = [stampSource(stamp), parseStamp(stamp)?.counter];
    return source !== undefined && counter !== undefined && this.#raiseOne(device, source, counter);
  }

  #raiseOne(device: number, source: string, counter: number): boolean {
    const sql = `INSERT INTO sync_seen (device, src, c) VALUES (?, ?, ?)
      ON CONFLICT (device, src) DO UPDATE SET c = excluded.c WHERE excluded.c > c`;
    return this.db.run(sql, [device, source, counter]).changes > 0;
  }

  holds(device: number, stamp: string): boolean {
    const [source, counter] = [stampSource(stamp), parseStamp(stamp)?.counter];
    if (source === undefined || counter === undefined) return false;
    const sql = 'SELECT 1 FROM sync_seen WHERE device = ? AND src = ? AND c >= ?';
    return this.db.get(sql, [device, source, counter]) !== undefined;
  }

  drop(device: number): void {
    this.db.run('DELETE FROM sync_seen WHERE device = ?', [device]);
  }
}
