import { humanId, ownerEntryId } from '../../common/ids.ts';
import type { Database } from '../storage/database.ts';
import { ownNumbers } from '../storage/numbers/device-numbers.ts';
import { userNumberOf } from '../storage/numbers/user-rows.ts';
import { seatOf } from '../sync/members/seat.ts';

/**
 * The number of a person or agent by the id that they have in the records here. On a member's PC "human" is that member, and
 * who owns the company is "owner"; in the company's lists, the owner is always "human".
 */
export function userNumberHere(db: Database, id: string | undefined): number | undefined {
  const self = id === humanId ? ownNumbers(db) : undefined;
  if (self && seatOf(db, self.device)?.personId) return self.user;
  return userNumberOf(db, id === ownerEntryId ? humanId : id);
}
