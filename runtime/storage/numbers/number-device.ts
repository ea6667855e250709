import { humanId } from '../../../common/ids.ts';
import type { Database } from '../database.ts';
import { deviceEntryBy, giveDeviceNumber, ownNumbers } from './device-numbers.ts';
import { announceNumber } from './registration.ts';
import { addUser, userNumberOf, userRow } from './user-rows.ts';

interface NewDevice {
  /** A user number. */
  user?: number;
  personId?: string;
  /** A colleague's PC stays without a number until it is known whose it is. */
  colleague: boolean;
  at: number;
}

/** Numbers a device row that has no number yet, and gives the number it has afterwards. */
export function numberDevice(db: Database, id: string, device: NewDevice): number | undefined {
  return db.tx(() => {
    const ceo = addUser(db, { ref: humanId, kind: 'human', addedAt: device.at });
    const self = ownNumbers(db);
    const named =
      device.user !== undefined && userRow(db, device.user) ? device.user : userNumberOf(db, device.personId);
    const user = named ?? (device.colleague ? undefined : (self?.user ?? ceo));
    const addedAt = Math.max(device.at, roleSince(db, user) + 1);
    const given = user === undefined ? user : giveDeviceNumber(db, id, { user, addedAt, addedBy: self?.device });
    if (given !== undefined) announceNumber(db, 'devices', given);
    return given ?? deviceEntryBy(db, 'id', id)?.n;
  });
}

/** Whatever the clock showed at the PC that gave them their role: a device that comes now comes with it. */
function roleSince(db: Database, user = 0): number {
  const sql = "SELECT p.scopes ->> '$.since' AS at FROM people p JOIN users u ON u.ref = p.id WHERE u.n = ?";
  return db.get<{ at: number | null }>(sql, [user])?.at ?? 0;
}
