import { toJson } from '../../../common/columns.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { staleHash } from '../../storage/sync-units/sync-units.ts';
import type { RecordKind } from '../kinds/sync-kind.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { SyncRecords } from './sync-records.ts';
import { arrivalOf, filledHoles, type Taken } from './take-unit.ts';

/** So many that a slice stays short. */
const mostTogether = 100;

class NotPlain extends Error {}

/** How many of the next records may be taken together. */
export function countTogether(kind: RecordKind, waiting: readonly SyncUnitWire[]): number {
  if (!kind.writeNew) return 1;
  const next = waiting.slice(0, mostTogether);
  const end = next.findIndex(({ k, s }) => k !== kind.name || s === null);
  return Math.max(1, end < 0 ? next.length : end);
}

/**
 * Records that this PC never had, together. Nothing, and nothing has happened, when one of them is known here, concerns
 * others, or fails: then each is taken by itself.
 */
export function takeNew(
  records: SyncRecords,
  kind: RecordKind,
  units: readonly SyncUnitWire[],
  from: SyncPeer,
): Taken[] | undefined {
  const { db, sync } = records.services;
  const keys = [...new Set(units.map(({ id }) => id))];
  if (keys.length < units.length || records.units.missing(kind.name, keys).length < keys.length) return undefined;
  try {
    return db.tx(() => {
      const met = units.map((unit) => {
        const admitted = sync.gates.incoming(unit, from);
        const { wire, ...more } = admitted ?? {};
        if (!admitted || !wire?.s || wire.id !== unit.id || Object.values(more).some(Boolean)) throw new NotPlain();
        return { admitted, arrival: arrivalOf(admitted, { from, local: undefined }), key: wire.id, state: wire.s };
      });
      if (!kind.writeNew?.(met)) throw new NotPlain();
      const taken = met.map(({ admitted, arrival, key }): Taken => {
        const { v, at } = admitted.wire;
        filledHoles(records, admitted.wire);
        const unit = { kind: kind.name, key, v, at, gone: false, h: staleHash };
        return { kind, admitted, arrival, existed: false, written: undefined, unit };
      });
      records.adoptNew(
        taken.map(({ unit }) => unit),
        from,
      );
      const sql = 'DELETE FROM sync_marks WHERE kind = ? AND key IN (SELECT value FROM json_each(?))';
      db.run(sql, [kind.name, toJson(keys)]);
      return taken;
    });
  } catch {
    return undefined;
  }
}
