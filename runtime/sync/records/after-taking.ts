import { errorText } from '../../../common/errors.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { SyncRecords } from './sync-records.ts';
import { followConsequences, type Taken } from './take-unit.ts';

/** How long other calls wait for a slice of records. */
export const sliceMs = 15;

/** What a record named may have come after it. */
export async function completePartial(records: SyncRecords, taken: readonly Taken[]): Promise<void> {
  const { db, log } = records.services;
  for (const { kind, admitted, arrival, written, unit } of taken) {
    const { id, s } = admitted.wire;
    if (written !== 'partial' || !s) continue;
    const isCurrent = () => records.units.get(kind.name, id)?.v === unit.v;
    try {
      if (kind.isOutside)
        await records.outside.arrive(kind, id, async () => isCurrent() && kind.write(id, s, arrival, true));
      else {
        records.settle();
        db.tx(() => {
          if (!isCurrent()) return;
          kind.write(id, s, arrival, true);
          followConsequences(records);
          const state = kind.read(id);
          if (state) records.units.put(kind.name, id, { ...unit, h: records.hash(kind, state) });
        });
      }
    } catch (error) {
      log.warn('synced unit not completed', { kind: kind.name, key: id, error: errorText(error) });
    }
  }
}

/** Tells this PC of what came, in pauses: its pages and services look at each record. */
export async function announce(records: SyncRecords, taken: readonly Taken[]): Promise<void> {
  await eachInSlices(taken, (item) => {
    const { kind, admitted, arrival, existed, unit } = item;
    if (admitted.wire.s === null) return;
    told(records, item, () => {
      admitted.arrived?.(existed);
      kind.emit(unit.key, arrival, existed);
    });
  });
  await eachInSlices(taken, (item) => told(records, item, () => item.admitted.follow?.(item.existed)));
}

function told({ services }: SyncRecords, { unit: { kind, key } }: Taken, step: () => void): void {
  guarded(services.log, 'synced unit not announced', step, { kind, key });
}

async function eachInSlices<Item>(items: readonly Item[], step: (item: Item) => void): Promise<void> {
  let until = performance.now() + sliceMs;
  for (const item of items) {
    if (performance.now() > until) {
      await nextRound();
      until = performance.now() + sliceMs;
    }
    step(item);
  }
}
