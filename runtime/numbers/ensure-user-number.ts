import type { UserKind } from '../../common/records/numbers.ts';
import type { Database } from '../storage/database.ts';
import { ownNumbers } from '../storage/numbers/device-numbers.ts';
import { announceNumber } from '../storage/numbers/registration.ts';
import { addUser, userNumberOf } from '../storage/numbers/user-rows.ts';

/** The number of an agent or a person, given now when it has none. */
export function ensureUserNumber(db: Database, ref: string, kind: UserKind, addedAt: number): number {
  const known = userNumberOf(db, ref);
  if (known !== undefined) return known;
  const n = db.tx(() => addUser(db, { ref, kind, addedAt, addedBy: ownNumbers(db)?.device }));
  announceNumber(db, 'users', n);
  return n;
}
