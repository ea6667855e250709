import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { deviceRowBy } from '../stores/device-numbers.ts';
import { addListedDevice, updateListedDevice } from '../stores/listed-devices.ts';
import { addListedUser, userNumberOf, userRow, writeUserFacts } from '../stores/user-rows.ts';

// One synced entry by itself. It is refused where a number would have to move: only a merge of whole lists does that
// alike on both PCs, and it comes again afterwards.

export function putUser(db: Database, entry: UserEntry): void {
  const held = userRow(db, entry.n);
  if (held ? held.ref !== entry.ref : userNumberOf(db, entry.ref) !== undefined) refuse('user', entry);
  addListedUser(db, entry);
  writeUserFacts(db, entry.ref, entry);
}

export function putDevice(db: Database, entry: DeviceEntry): void {
  const { n, ref, key, removedAt } = entry;
  const held = deviceRowBy(db, 'n', n);
  if (held) {
    if (held.id !== ref && (!key || held.public_key !== key)) refuse('device', entry);
    updateListedDevice(db, held.id, entry);
    return;
  }
  // A device that was removed and paired again has a number of each time.
  const twin = removedAt === undefined ? deviceRowBy(db, 'public_key', key) : undefined;
  const isNumbered = (row: typeof twin) => row !== undefined && row.n !== null;
  if (isNumbered(deviceRowBy(db, 'id', ref)) || (isNumbered(twin) && twin?.revoked_at === null))
    refuse('device', entry);
  addListedDevice(db, entry);
}

function refuse(what: 'user' | 'device', { n, name }: UserEntry | DeviceEntry): never {
  throw new Error(`the numbers differ yet: ${what} ${n} is not ${name} here`);
}
