import { dayMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { vectorHolds } from './read-wire.ts';
import type { SyncRecords } from './sync-records.ts';

/** A PC that is set back to an older backup brings removed records back. */
const keptFor = 400 * dayMs;

/** Forgets removals that every device has taken in. Gives how many. */
export function sweepTombstones(records: SyncRecords): number {
  const { log } = records.services;
  return guarded(log, 'tombstones not swept', () => sweep(records)) ?? 0;
}

function sweep(records: SyncRecords): number {
  const { units, seen, services } = records;
  const { db, numbers, clock } = services;
  const old = units.tombstones(clock.now() - keptFor);
  if (old.length === 0) return 0;
  // A browser keeps no records.
  const vectors = numbers
    .devices()
    .filter(({ kind }) => kind !== 'web')
    .map(({ n }) => seen.of(n));
  const held = old.filter(({ v }) => vectors.length > 0 && vectors.every((vector) => vectorHolds(vector, v)));
  db.tx(() => {
    for (const { kind, key, v } of held) {
      units.forget(kind, key, v);
      records.kind(kind)?.forget?.(key);
    }
  });
  return held.length;
}
