import type { Device } from '../../common/records/device.ts';
import type { DeviceEntry } from '../../common/records/numbers.ts';
import type { Database } from '../storage/database.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';
import { deviceRowBy } from '../storage/numbers/device-numbers.ts';
import { placeDevice } from '../storage/numbers/listed-devices.ts';
import { announceNumber } from '../storage/numbers/registration.ts';

/** Where tables name the PC on which something lies. */
const ownPlaces = ['accounts', 'managed_paths'];

/**
 * This PC goes on as another device of the same company. The old one stays in the lists as removed: its number is part of
 * the ids that it gave, and of the versions of all that it wrote.
 */
export function replaceSelf(
  db: Database,
  { id, publicKey, fingerprint }: Pick<Device, 'id' | 'publicKey' | 'fingerprint'>,
  { n, user, addedBy, addedAt }: Pick<DeviceEntry, 'n' | 'user' | 'addedBy' | 'addedAt'>,
  now: number,
): void {
  db.tx(() => {
    const store = new DeviceStore(db);
    const self = store.self();
    if (!self) throw new Error('This device has no row of its own yet.');
    store.upsert({ ...self, self: false, status: 'revoked', revokedAt: now });
    const { n: _, ...own } = self;
    const given = store.upsert({ ...own, id, publicKey, fingerprint, user, pairedAt: now }).n;
    // Where a device that only this PC knows has the number, the next exchange of lists settles whose it is.
    const number = deviceRowBy(db, 'n', n) ? given : n;
    if (number === undefined) throw new Error('This device got no number.');
    placeDevice(db, id, { n: number, user, addedBy, addedAt });
    // It holds what the old one held.
    db.run('UPDATE sync_seen SET device = ? WHERE device = ?', [number, self.n ?? number]);
    for (const table of ownPlaces) db.run(`UPDATE ${table} SET device_id = ? WHERE device_id = ?`, [id, self.id]);
    for (const changed of [self.n, number]) if (changed !== undefined) announceNumber(db, 'devices', changed);
  });
}
