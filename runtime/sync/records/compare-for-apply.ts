import { compareUnits, type SyncUnit } from '../../../common/records/sync-unit.ts';
import { parseStamp } from '../../../common/stamps.ts';
import type { Numbers } from '../../numbers/numbers.ts';

type Version = Pick<SyncUnit, 'v' | 'at'>;

/**
 * Above 0 when the first version replaces the second. Of two records from before the PCs knew each other, that of the
 * device which is in the company for longer stands.
 */
export function compareForApply(numbers: Pick<Numbers, 'device'>, a: Version, b: Version): number {
  if (a.at !== 0 || b.at !== 0 || a.v === b.v) return compareUnits(a, b);
  const [first, second] = [parseStamp(a.v), parseStamp(b.v)];
  if (!first || !second) return compareUnits(a, b);
  const since = (device: number) => numbers.device(device)?.addedAt ?? Number.MAX_SAFE_INTEGER;
  return (
    since(second.device) - since(first.device) ||
    second.device - first.device ||
    second.user - first.user ||
    second.counter - first.counter
  );
}
