import { secondMs } from '../../../common/time/durations.ts';
import type { Database } from '../../storage/database.ts';

/** File systems and clocks differ a little. */
const slackMs = 2 * secondMs;

/** Whether a turn ran on this PC at that time, which may have written what changed then. */
export function workedAgentAt(db: Database, at: number): boolean {
  const sql = `SELECT 1 FROM runs WHERE device_id IS NULL AND started_at <= ? AND (ended_at IS NULL OR ended_at >= ?) LIMIT 1`;
  return db.get(sql, [at + slackMs, at - slackMs]) !== undefined;
}
