import { humanId } from '../../common/ids.ts';
import type { Database } from '../storage/database.ts';
import { personRecord } from '../storage/numbers/user-records.ts';
import { userRow } from '../storage/numbers/user-rows.ts';

/** Whether a user is somebody other than a CEO. On such a user's PC, "human" in the records means that user. */
export function isMemberUser(db: Database, n: number): boolean {
  const user = userRow(db, n);
  if (!user || user.ref === humanId) return false;
  return (personRecord(db, user.ref) ?? user.facts)?.role !== 'ceo';
}
