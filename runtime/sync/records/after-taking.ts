import { errorText } from '../../../common/errors.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { SyncRecords } from './sync-records.ts';
import { followConsequences, type Taken } from './take-unit.ts';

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
          followConsequences(records, unit);
          const state = kind.read(id);
          if (state) records.units.put(kind.name, id, { ...unit, h: records.hash(kind, state) });
        });
      }
    } catch (error) {
      log.warn('synced unit not completed', { kind: kind.name, key: id, error: errorText(error) });
    }
  }
}

/** Tells this PC of what came, and then the other devices. */
export function announce(records: SyncRecords, taken: readonly Taken[], from: SyncPeer): void {
  const told = ({ unit: { kind, key } }: Taken, step: () => void) =>
    guarded(records.services.log, 'synced unit not announced', step, { kind, key });
  for (const item of taken) {
    const { kind, admitted, arrival, existed, unit } = item;
    if (admitted.wire.s === null) continue;
    told(item, () => {
      admitted.arrived?.(existed);
      kind.emit(unit.key, arrival, existed);
    });
  }
  for (const item of taken) {
    const { admitted, existed, written, unit } = item;
    told(item, () => admitted.follow?.(existed));
    const isOwn = admitted.person !== undefined || written === 'merged' || written === 'kept';
    if (!isOwn) records.onVersion(unit, from);
  }
}
