import { attempt } from '../../../common/attempt.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import type { NewRecord, OutsideKind } from '../kinds/sync-kind.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { SyncRecords } from './sync-records.ts';
import { arrivalOf, filledHoles, type Taken } from './take-unit.ts';

type Met = NewRecord & { unit: SyncUnitWire; admitted: Admitted };

/** Takes in those that were never here. What it leaves, for whatever reason, has to be taken one by one. */
export async function takeNewOutside(
  records: SyncRecords,
  kind: OutsideKind,
  units: readonly SyncUnitWire[],
  from: SyncPeer,
): Promise<{ taken: Taken[]; left: readonly SyncUnitWire[] }> {
  const met = kind.writeNew && units.length > 1 ? unknownOf(records, kind, units, from) : new Map<string, Met>();
  const taken: Taken[] = [];
  const done = new Set<SyncUnitWire>();
  const stored = (keys: readonly string[]) => {
    for (const key of keys) {
      const [one, state] = [met.get(key), kind.readNow?.(key)];
      if (!one || !state) throw new Error(`not stored: ${key}`);
      const { admitted, arrival, unit: wire } = one;
      const { v, at } = admitted.wire;
      const unit = records.adopt({ kind: kind.name, key, v, at, gone: false, h: records.hash(kind, state) }, from);
      records.services.db.afterCommit(() => {
        filledHoles(records, admitted.wire);
        taken.push({ kind, admitted, arrival, existed: false, written: undefined, unit });
        done.add(wire);
      });
    }
  };
  if (met.size > 0) {
    const write = async () => kind.writeNew?.([...met.values()], stored);
    // What fails there fails again by itself, and is told.
    await records.outside.runTogether(kind, [...met.keys()], write).catch(() => {});
  }
  return { taken, left: units.filter((unit) => !done.has(unit)) };
}

function unknownOf(
  records: SyncRecords,
  kind: OutsideKind,
  units: readonly SyncUnitWire[],
  from: SyncPeer,
): Map<string, Met> {
  const met = new Map<string, Met>();
  const keys = units.map(({ id }) => id);
  const unknown = new Set(records.units.missing(kind.name, keys));
  for (const unit of units) {
    const { id, s } = unit;
    if (!s || kind.removal?.(s) || !records.outside.isFree(kind, id) || !unknown.delete(id)) continue;
    // What is refused here is refused again by itself, and told.
    const admitted = attempt(() => records.services.sync.gates.incoming(unit, from));
    const { wire, ...more } = admitted ?? {};
    if (!admitted || !wire?.s || wire.id !== id || Object.values(more).some(Boolean)) continue;
    const arrival = arrivalOf(admitted, { from, local: undefined });
    met.set(id, { key: id, state: wire.s, arrival, admitted, unit });
  }
  return met;
}
