import type { Database } from '../storage/database.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';

/** This PC has a record of itself but no number: it joins a company and waits for the one it is given there. */
export function awaitingNumbering(db: Database): boolean {
  const self = new DeviceStore(db).self();
  return self !== undefined && self.n === undefined;
}
