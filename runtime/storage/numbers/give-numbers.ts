import { humanId, idTime, isId } from '../../../common/ids.ts';
import { type Device, deviceFromRow, relationFromAllow } from '../../../common/records/device.ts';
import type { NumberedList } from '../../../common/records/numbers.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Database } from '../database.ts';
import { devicesAwaitingNumber, giveDeviceNumber } from './device-numbers.ts';
import { unnumberedUsers } from './user-records.ts';
import { addUser, ceoNumber, userNumberOf } from './user-rows.ts';

const earliestIdTime = Date.UTC(2024, 0, 1);

interface GivenNumbers {
  users: number;
  devices: number;
  given: { list: NumberedList; n: number }[];
}

/**
 * Gives a number to each user and device without one, oldest first, so that linked PCs mostly arrive at the same
 * numbers.
 */
export function giveNumbers(db: Database, now: number): GivenNumbers {
  return db.tx(() => {
    const users = numberUsers(db, now).map((n) => ({ list: 'users' as const, n }));
    const devices = numberDevices(db, now).map((n) => ({ list: 'devices' as const, n }));
    return { users: users.length, devices: devices.length, given: [...users, ...devices] };
  });
}

function numberUsers(db: Database, now: number): number[] {
  const waiting = unnumberedUsers(db);
  const users = waiting.filter(({ ref }) => ref !== humanId);
  if (userNumberOf(db, humanId) === undefined) {
    users.unshift(waiting.find(({ ref }) => ref === humanId) ?? { ref: humanId, kind: 'human', addedAt: now });
  }
  return users.map((user) => addUser(db, user));
}

function numberDevices(db: Database, now: number): number[] {
  return devicesAwaitingNumber(db)
    .map((row) => {
      const device = deviceFromRow(row);
      const user = userNumberOf(db, relationFromAllow(row.allow).personId) ?? ceoNumber(db);
      return { id: device.id, rank: device.kind === 'pc' ? 0 : 1, user, addedAt: timeAdded(device, now) };
    })
    .sort((a, b) => a.rank - b.rank || a.addedAt - b.addedAt)
    .flatMap(({ id, user, addedAt }) => giveDeviceNumber(db, id, { user, addedAt }) ?? []);
}

/** The time in a PC's id is the same on every PC that knows it; the time of pairing is not. */
function timeAdded({ id, kind, self, pairedAt }: Device, now: number): number {
  const made = kind === 'pc' && isId(id, 'dev') ? idTime(id) : undefined;
  if (made !== undefined && made >= earliestIdTime && made <= now + dayMs) return made;
  return pairedAt ?? (self ? 0 : now);
}
