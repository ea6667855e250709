import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Database } from '../../storage/database.ts';
import type { PushSubscription } from './subscription.ts';

/** The browsers that take pushes from this PC. Those of no device are the owner's on this computer. */
export class PushSubscriptions {
  constructor(
    private readonly db: Database,
    private readonly clock: Clock,
  ) {}

  list(): { data: PushSubscription; deviceId?: string }[] {
    return this.db.all('SELECT device_id, data FROM push_subscriptions').flatMap((row) => {
      const data = jsonObject<PushSubscription>(row.data);
      return data ? { data, ...(typeof row.device_id === 'string' && { deviceId: row.device_id }) } : [];
    });
  }

  /** With `keep`, the device's older ones beyond that many go. */
  save(data: PushSubscription, deviceId: string | undefined, keep?: number): void {
    const now = this.clock.now();
    const params = {
      id: newId('tok', now),
      deviceId: orNull(deviceId),
      endpoint: data.endpoint,
      data: toJson(data),
      now,
    };
    this.db.tx(() => {
      this.db.run(
        `INSERT INTO push_subscriptions (id, device_id, endpoint, data, created_at)
         VALUES (:id, :deviceId, :endpoint, :data, :now)
         ON CONFLICT (endpoint) DO UPDATE SET device_id = :deviceId, data = :data`,
        params,
      );
      if (keep === undefined) return;
      this.db.run('UPDATE push_subscriptions SET created_at = ? WHERE endpoint = ?', [now, data.endpoint]);
      this.db.run(
        `DELETE FROM push_subscriptions WHERE device_id = :deviceId AND rowid NOT IN (
           SELECT rowid FROM push_subscriptions WHERE device_id = :deviceId
           ORDER BY created_at DESC, rowid DESC LIMIT :keep)`,
        { deviceId: params.deviceId, keep },
      );
    });
  }

  /** Without an endpoint, whether the device has any. */
  has(deviceId: string | undefined, endpoint?: string): boolean {
    const sql = `SELECT 1 FROM push_subscriptions
      WHERE device_id IS :deviceId AND (endpoint = :endpoint OR (:endpoint IS NULL AND device_id IS NOT NULL))`;
    return this.db.get(sql, { deviceId: orNull(deviceId), endpoint: orNull(endpoint) }) !== undefined;
  }

  /** Without an endpoint, all of the device; those of no device only by theirs. Counts them. */
  remove(deviceId: string | undefined, endpoint?: string): number {
    const sql = `DELETE FROM push_subscriptions
      WHERE device_id IS :deviceId AND (endpoint = :endpoint OR (:endpoint IS NULL AND device_id IS NOT NULL))`;
    return this.db.run(sql, { deviceId: orNull(deviceId), endpoint: orNull(endpoint) }).changes;
  }

  /** The push service knows it no more. */
  drop(endpoint: string): void {
    this.db.run('DELETE FROM push_subscriptions WHERE endpoint = ?', [endpoint]);
  }
}
