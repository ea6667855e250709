import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import type { Database } from '../../storage/database.ts';
import { deviceRowBy } from '../../storage/numbers/device-numbers.ts';
import { addListedDevice, updateListedDevice } from '../../storage/numbers/listed-devices.ts';
import { addListedUser, writeUserFacts } from '../../storage/numbers/user-rows.ts';
import { refuseOtherNumber } from './numbers-differ.ts';

// One synced entry by itself. It is refused where a number would have to move: only a merge of whole lists does that
// alike on both PCs, and it comes again afterwards.

export function putUser(db: Database, entry: UserEntry): void {
  refuseOtherNumber(db, 'users', { ...entry });
  addListedUser(db, entry);
  writeUserFacts(db, entry.ref, entry);
}

export function putDevice(db: Database, entry: DeviceEntry): void {
  refuseOtherNumber(db, 'devices', { ...entry });
  const held = deviceRowBy(db, 'n', entry.n);
  if (held) updateListedDevice(db, held.id, entry);
  else addListedDevice(db, entry);
}
