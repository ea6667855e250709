import type { Device } from '../../common/records/device.ts';
import type { Database } from '../storage/database.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';

/** Stores the row of another PC, named by its id. Without a relation it is the owner's own. */
export function addLinkedPc(db: Database, id: string, relation: Partial<Device> = {}): void {
  const place = { kind: 'pc', role: 'home', status: 'online', self: false } as const;
  new DeviceStore(db).upsert({ id, name: id, fingerprint: id, addresses: [], caps: {}, ...place, ...relation });
}
