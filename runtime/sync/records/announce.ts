import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { SyncRecords } from './sync-records.ts';
import type { Taken } from './take-unit.ts';

/** How long other calls wait for a slice of records. */
export const sliceMs = 30;
/** With more of them, each step of a call begins in a round of its own: to read the call has taken its time too. */
const few = 100;

export async function pauseForMany(items: readonly unknown[]): Promise<void> {
  if (items.length > few) await nextRound();
}

/** Tells this PC of what came, in pauses: its pages and services look at each record. */
export async function announce(records: SyncRecords, taken: readonly Taken[]): Promise<void> {
  await eachInSlices(taken, (item) => {
    const { kind, admitted, arrival, existed, unit } = item;
    if (admitted.wire.s === null) return;
    told(records, item, () => {
      admitted.arrived?.(existed);
      kind.emit(unit.key, arrival, existed, admitted.wire.s ?? undefined);
    });
  });
  await eachInSlices(taken, (item) => told(records, item, () => item.admitted.follow?.(item.existed)));
}

function told({ services }: SyncRecords, { unit: { kind, key } }: Taken, step: () => void): void {
  guarded(services.log, 'synced unit not announced', step, { kind, key });
}

async function eachInSlices<Item>(items: readonly Item[], step: (item: Item) => void): Promise<void> {
  await pauseForMany(items);
  let until = performance.now() + sliceMs;
  for (const item of items) {
    if (performance.now() > until) {
      await nextRound();
      until = performance.now() + sliceMs;
    }
    step(item);
  }
}
