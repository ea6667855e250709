import { newId } from '../../common/ids.ts';
import { formatStamp } from '../../common/stamps.ts';
import type { Database } from '../storage/database.ts';
import { ownNumbers } from '../storage/numbers/device-numbers.ts';
import { stampIdsOn } from '../storage/numbers/registration.ts';
import { takeCounter } from '../storage/numbers/stamp-counters.ts';
import { userNumberHere } from './user-here.ts';

/**
 * The id of a new space, agent, chat, task, schedule or call: a stamp of its owner, else of this PC's user.
 * Never fails: where no stamp can be had it is a random id with the prefix.
 */
export function newRecordId(db: Database, prefix: string, now: number, owner?: string): string {
  try {
    const self = stampIdsOn(db) ? ownNumbers(db) : undefined;
    if (!self) return newId(prefix, now);
    const user = userNumberHere(db, owner) ?? self.user;
    return formatStamp({ user, device: self.device, counter: takeCounter(db, user) });
  } catch {
    return newId(prefix, now);
  }
}
