import { compareStamps } from '../compare-stamps.ts';
import type { JsonObject } from '../json.ts';

/** What a device remembers of the last change of one synced record. */
export interface SyncUnit {
  kind: string;
  key: string;
  /** The stamp of the change. */
  v: string;
  /** 0 for a record from before it was synced. */
  at: number;
  /** A tombstone: the record was removed. */
  gone: boolean;
  /** The hash of the record's state. */
  h: string;
}

/** The highest counter that a device holds of each "<user>.<device>". */
export type VersionVector = Record<string, number>;

/** The older version first, in the same order on every device. */
export function compareUnits(a: Pick<SyncUnit, 'v' | 'at'>, b: Pick<SyncUnit, 'v' | 'at'>): number {
  return a.at - b.at || compareStamps(a.v, b.v);
}

/** A synced record on its way to another device. */
export interface SyncUnitWire {
  /** The kind. */
  k: string;
  /** The key of the record within its kind. */
  id: string;
  /** The stamp of the last change. */
  v: string;
  at: number;
  /** The record as its kind reads it; null when it is gone. */
  s: JsonObject | null;
  /** What a removal says beside `null`. */
  r?: JsonObject;
  /** Fills a device that has nothing yet: old history, which wakes nobody. */
  f?: 1;
  /** Between the PCs of one member: the CEO's PC from which the record came. */
  o?: string;
}
