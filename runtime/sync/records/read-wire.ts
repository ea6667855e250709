// What another device sends is read here, piece by piece: garbage in one piece spoils no other.
import { asObjects, isPlainObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { isStamp, parseStamp, stampSource } from '../../../common/stamps.ts';
import { dayMs } from '../../../common/time/durations.ts';

export type Version = Pick<SyncUnit, 'kind' | 'key' | 'v'>;

/** The end of all time for a `Date`. No later change could ever replace one from beyond it. */
const latestTime = 8.64e15;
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

/** Clocks are wrong by years at times, and an edit here still beats what such a one has dated. */
const furthestAheadMs = 100 * 365 * dayMs;

/** Nothing would ever replace what was changed at the end of all time, as a whole or in one of its parts. */
export function isDatedWithinReach({ at, s }: SyncUnitWire, now: number): boolean {
  const parts = [s?.times, s?.at].filter(isPlainObject).flatMap((times) => Object.values(times));
  return [at, ...parts].every((time) => !(Number(time) > now + furthestAheadMs));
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

const mostVersions = 50;

/** Which versions some records have there. */
export function readVersions(value: unknown): Version[] {
  return asObjects(value)
    .slice(0, mostVersions)
    .flatMap(({ kind, key, v }) =>
      typeof kind === 'string' && typeof key === 'string' && isStamp(v) ? { kind, key, v: String(v) } : [],
    );
}

export function filterSources(vector: VersionVector, passes: (source: string) => boolean): VersionVector {
  return Object.fromEntries(Object.entries(vector).filter(([key]) => passes(key)));
}

export function vectorHolds(vector: VersionVector, stamp: string): boolean {
  const [from, parsed] = [stampSource(stamp), parseStamp(stamp)];
  return from !== undefined && parsed !== undefined && (vector[from] ?? 0) >= parsed.counter;
}

export function userNumberOf(from: string): number {
  return Number(from.slice(0, from.indexOf('.')));
}

export function deviceNumberOf(from: string): number {
  return Number(from.slice(from.indexOf('.') + 1));
}
