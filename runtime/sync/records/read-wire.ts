// More of what another device sends (`common/records/read-sync-unit.ts`), piece by piece: garbage in one piece spoils no other.
import { asObjects, isPlainObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { isStamp, parseStamp, stampSource } from '../../../common/stamps.ts';
import { dayMs } from '../../../common/time/durations.ts';

export type Version = Pick<SyncUnit, 'kind' | 'key' | 'v'>;

/** Clocks are wrong by years at times, and an edit here still beats what such a one has dated. */
const furthestAheadMs = 100 * 365 * dayMs;

/** Nothing would ever replace what was changed at the end of all time, as a whole or in one of its parts. */
export function isDatedWithinReach({ at, s }: SyncUnitWire, now: number): boolean {
  const parts = [s?.times, s?.at].filter(isPlainObject).flatMap((times) => Object.values(times));
  return [at, ...parts].every((time) => !(Number(time) > now + furthestAheadMs));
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
