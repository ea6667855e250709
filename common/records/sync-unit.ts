import { parseStamp } from '../stamps.ts';
import { compareText } from '../text/compare-text.ts';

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
  if (a.at !== b.at) return a.at - b.at;
  const [first, second] = [parseStamp(a.v), parseStamp(b.v)];
  if (!first || !second) return compareText(a.v, b.v);
  return first.user - second.user || first.device - second.device || first.counter - second.counter;
}
