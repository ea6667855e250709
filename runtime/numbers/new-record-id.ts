import { humanId, newId } from '../../common/ids.ts';
import { formatStamp } from '../../common/stamps.ts';
import type { Database } from '../storage/database.ts';
import { isMemberUser } from './member-user.ts';
import { stampIdsOn } from './registration.ts';
import { ownNumbers } from './stores/device-numbers.ts';
import { takeCounter } from './stores/stamp-counters.ts';
import { userNumberOf } from './stores/user-rows.ts';

/**
 * The id of a new space, agent, chat, task, schedule or call: a stamp of its owner, else of this PC's user.
 * Never fails: where no stamp can be had it is a random id with the prefix.
 */
export function newRecordId(db: Database, prefix: string, now: number, ownerRef?: string): string {
  try {
    const self = stampIdsOn(db) ? ownNumbers(db) : undefined;
    if (!self) return newId(prefix, now);
    const ownerIsSelf = ownerRef === humanId && isMemberUser(db, self.user);
    const user = ownerIsSelf ? self.user : (userNumberOf(db, ownerRef) ?? self.user);
    return formatStamp({ user, device: self.device, counter: takeCounter(db, user) });
  } catch {
    return newId(prefix, now);
  }
}
