import { maxDeviceName } from '../../../common/written-limits.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import type { Database } from '../database.ts';
import { DeviceStore } from './device-store.ts';

interface NewBrowser {
  deviceId: string;
  name: string;
  at: number;
  lastSeenAt?: number;
  personId?: string;
}

/** A row that exists is left as it is. */
export function addBrowserDevice(db: Database, { deviceId, name, at, lastSeenAt, personId }: NewBrowser): void {
  const devices = new DeviceStore(db);
  if (devices.get(deviceId)) return;
  devices.upsert({
    id: deviceId,
    name: name.slice(0, maxDeviceName) || 'Browser',
    kind: 'browser',
    role: 'client',
    fingerprint: sha256Hex(deviceId),
    addresses: [],
    caps: {},
    status: 'offline',
    self: false,
    pairedAt: at,
    lastSeenAt,
    personId,
  });
}
