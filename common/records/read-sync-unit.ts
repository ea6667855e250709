// What another device sends is read here by PCs and phones alike. What one of them passed over would never come again: the
// other takes it for received.
import { isPlainObject } from '../json.ts';
import { isStamp } from '../stamps.ts';
import type { SyncUnitWire, VersionVector } from './sync-unit.ts';

/** The end of all time for a `Date`. No later change could ever replace one from beyond it. */
export const latestTime = 8.64e15;
export const maxKeyLength = 1100;
const source = /^(0|[1-9]\d{0,8})\.(0|[1-9]\d{0,8})$/;

export function isUnitWire(value: unknown): value is SyncUnitWire {
  if (!isPlainObject(value)) return false;
  const { k, id, v, at, s, r } = value;
  return (
    typeof k === 'string' &&
    typeof id === 'string' &&
    id.length >= 1 &&
    id.length <= maxKeyLength &&
    isStamp(v) &&
    isTime(at) &&
    (s === null || isPlainObject(s)) &&
    (r === undefined || isPlainObject(r))
  );
}

export function isTime(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= latestTime;
}

export function readVector(value: unknown): VersionVector {
  if (!isPlainObject(value)) return {};
  return Object.fromEntries(
    Object.entries(value).filter(
      (entry): entry is [string, number] =>
        source.test(entry[0]) && Number.isSafeInteger(entry[1]) && Number(entry[1]) > 0,
    ),
  );
}
