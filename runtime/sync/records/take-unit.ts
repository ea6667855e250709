import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { refuseOtherNumber } from '../../numbers/merge/numbers-differ.ts';
import { unmark } from '../../storage/sync-units/mark-changes.ts';
import { staleHash } from '../../storage/sync-units/sync-units.ts';
import type { Arrival, HowWritten, OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { compareForApply } from './compare-for-apply.ts';
import type { SyncRecords } from './sync-records.ts';
import { returns } from './whole-restore.ts';

/** A received record, as it stands here now. */
export interface Taken {
  kind: SyncKind;
  admitted: Admitted;
  arrival: Arrival;
  existed: boolean;
  written: HowWritten;
  unit: SyncUnit;
}

interface Met {
  from: SyncPeer;
  /** The version that is here. */
  local: SyncUnit | undefined;
}

/** Within a transaction. Gives nothing for a unit that is no news. */
export function takeRecord(records: SyncRecords, kind: RecordKind, unit: SyncUnitWire, from: SyncPeer): Taken[] {
  const admitted = records.services.sync.gates.incoming(unit, from);
  if (!admitted) {
    records.seenTo(unit, from);
    return [];
  }
  // Even when the entry is no news: the one here may be of somebody else.
  if (admitted.wire.s && (kind.name === 'users' || kind.name === 'devices'))
    refuseOtherNumber(records.services.db, kind.name, admitted.wire.s);
  const { wire } = admitted;
  const local = records.units.get(kind.name, wire.id);
  const arrival = arrivalOf(admitted, { from, local });
  if (unit.s && wire.s && !admitted.personId)
    kind.heard?.(wire.id, unit.s, wire.s, { from, isKnown: local?.v === wire.v });
  if (returns(records, kind, wire, arrival)) return [];
  if (!isNews(records, kind, admitted, { from, local }) && !isNewsInParts(records, kind, wire, arrival)) return [];
  const existed = kind.has(wire.id);
  let written: HowWritten;
  if (wire.s) written = kind.write(wire.id, wire.s, arrival, existed);
  else if (existed && kind.outlives?.(wire.id, arrival)) written = 'kept';
  else if (existed) kind.drop(wire.id, arrival);
  const here = wire.s === null && written !== 'kept' ? undefined : kind.read(wire.id);
  const stored = store(records, kind, admitted, { from, written, here });
  unmark(records.services.db, kind.name, wire.id);
  return [{ kind, admitted, arrival, existed, written, unit: stored }];
}

export function takeOutside(
  records: SyncRecords,
  kind: OutsideKind,
  unit: SyncUnitWire,
  from: SyncPeer,
): Promise<Taken[]> {
  return records.outside.arrive(kind, unit.id, async () => {
    const admitted = records.services.sync.gates.incoming(unit, from);
    if (!admitted) return [];
    const { wire } = admitted;
    const local = records.units.get(kind.name, wire.id);
    if (!isNews(records, kind, admitted, { from, local })) return [];
    const arrival = arrivalOf(admitted, { from, local });
    const existed = await kind.has(wire.id);
    let written: HowWritten;
    if (wire.s) written = await kind.write(wire.id, wire.s, arrival, existed);
    else if (existed) await kind.drop(wire.id, arrival);
    const here = wire.s === null ? undefined : await kind.read(wire.id);
    const stored = store(records, kind, admitted, { from, written, here });
    return [{ kind, admitted, arrival, existed, written, unit: stored }];
  });
}

/** A version that says the same as ours only passes its stamp on, or those who have another one would never get it. */
function isNews(records: SyncRecords, kind: SyncKind, { wire, personId }: Admitted, { from, local }: Met): boolean {
  const { numbers } = records.services;
  filledHoles(records, wire);
  if (!local) return true;
  const isRemoval = isRemoved(kind, wire.s);
  if (kind.staysRemoved && !kind.isOutside && local.gone !== isRemoval) {
    const [live, removedAt] = isRemoval ? [kind.read(wire.id), wire.at] : [wire.s, local.at];
    const isAnew = kind.isMadeAnew?.(live ?? {}, removedAt) || (!isRemoval && isCompanysWord(records, from));
    if (!isAnew) return isRemoval;
  }
  if (compareForApply(numbers, wire, local) <= 0) return false;
  const isSame = isRemoval
    ? local.gone
    : !local.gone && wire.s !== null && hashHere(records, kind, local) === records.hash(kind, wire.s);
  if (!isSame) return true;
  if (personId) records.stamp({ ...local, at: wire.at + 1 });
  else {
    if (wire.s && !kind.isOutside) kind.takeTimes?.(wire.id, wire.s, arrivalOf({ wire }, { from, local }));
    records.adopt({ ...local, v: wire.v, at: wire.at }, from);
  }
  return false;
}

/** What a member was no longer to see is gone on their PC, and not in the company, which may show it to them again. */
function isCompanysWord({ services: { pcs } }: SyncRecords, { id }: SyncPeer): boolean {
  const pc = pcs.store.get(id);
  return pc !== undefined && pcs.isFirms(pc);
}

/** Two PCs that changed different parts while apart have one newer version between them, and each of them a later part. */
function isNewsInParts(
  { services, units }: SyncRecords,
  kind: RecordKind,
  wire: SyncUnitWire,
  arrival: Arrival,
): boolean {
  const local = units.get(kind.name, wire.id);
  if (!wire.s || !local || local.gone || compareForApply(services.numbers, wire, local) >= 0) return false;
  arrival.isOlder = kind.hasLater?.(wire.id, wire.s, arrival) || undefined;
  return arrival.isOlder === true;
}

/** The version is here now: those that it replaces will not be missed. */
export function filledHoles({ services, holes }: SyncRecords, wire: SyncUnitWire): void {
  holes.filled(wire, (hole) => compareForApply(services.numbers, hole, wire) <= 0);
}

function hashHere(records: SyncRecords, kind: SyncKind, { key, h }: SyncUnit): string {
  if (h !== staleHash || kind.isOutside) return h;
  const state = kind.read(key);
  return state ? records.hash(kind, state) : '';
}

function isRemoved(kind: SyncKind, state: JsonObject | null | undefined): boolean {
  return !state || kind.removal?.(state) === true;
}

export function arrivalOf({ wire, personId }: Admitted, { from, local }: Met): Arrival {
  return {
    from,
    at: wire.at,
    v: wire.v,
    first: wire.f === 1 && !personId,
    personId,
    local: local && { v: local.v, at: local.at },
  };
}

/** Nobody edits a record so soon after its last version. */
const answerStep = 1;

/**
 * What a member's PC wrote is a version of this PC's own, and so is what it kept or merged: a little later than what came,
 * so that it wins, but not against the next edit of either. An older app may answer that with less, for it lacks what only
 * newer ones know, and would do so for ever: it is told once more after its update.
 */
function store(
  records: SyncRecords,
  kind: SyncKind,
  { wire, personId }: Admitted,
  { from, written, here }: { from: SyncPeer; written: HowWritten; here: JsonObject | undefined },
): SyncUnit {
  const isOwn = written === 'kept' || written === 'merged';
  const state = here ?? (isOwn ? undefined : wire.s);
  const h = state ? records.hash(kind, state) : '';
  const version = { kind: kind.name, key: wire.id, at: wire.at, gone: isRemoved(kind, state), h };
  const local = records.units.get(kind.name, wire.id);
  const latest = Math.max(wire.at, local?.at ?? 0);
  const isAnswered = isOwn && !personId && local?.h === h && wire.at === local.at + answerStep;
  if (isAnswered && records.versions.isOlder(records.services.pcs, from)) records.versions.tellLater(local, from);
  else if (personId || isOwn) return records.stamp({ ...version, at: latest + answerStep });
  return records.adopt({ ...version, v: wire.v }, from);
}

/**
 * What applying records changed in others is no news: every PC draws the same consequences. They keep their stamps, for a
 * newer one would beat what others have written since.
 */
export function followConsequences(records: SyncRecords): void {
  const { db } = records.services;
  for (const { kind: name, key } of db.all<{ kind: string; key: string }>('SELECT kind, key FROM sync_marks')) {
    const kind = records.kind(name);
    const unit = records.units.get(name, key);
    if (!kind || kind.isOutside || kind.followsItself || !unit) continue;
    unmark(db, name, key);
    const state = kind.read(key);
    const h = state ? records.hash(kind, state) : '';
    records.units.put(name, key, { ...unit, gone: isRemoved(kind, state), h });
  }
}
