import type { DeviceEntry } from '../../../common/records/numbers.ts';
import type { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';

// By their keys, for numbers may move.
const place = ['numbers', 'claimed'] as const;

/** Whether the person at this PC has said that the device is theirs. */
export function isClaimed(db: Database, { key }: DeviceEntry): boolean {
  return key !== '' && (new KvStore(db).get<string[]>(...place)?.includes(key) ?? false);
}

export function claimDevice(db: Database, { key }: DeviceEntry, now: number): void {
  const kv = new KvStore(db);
  kv.set(...place, [...(kv.get<string[]>(...place) ?? []), key], now);
}
