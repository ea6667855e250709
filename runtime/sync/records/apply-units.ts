import { asNumber, asObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import {
  type Arrival,
  NotHereYet,
  type OutsideKind,
  type RecordKind,
  type SyncKind,
  type Written,
} from '../kinds/sync-kind.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { claimFilter } from './claims.ts';
import { compareForApply } from './compare-for-apply.ts';
import { filterSources, isUnitWire, readVector } from './read-wire.ts';
import type { SyncRecords } from './sync-records.ts';

const maxUnits = 20_000;
/** How long other calls wait for a slice of records. */
const sliceMs = 15;
const togetherAtOnce = 16;

export interface ApplyAnswer {
  seen: VersionVector;
  failed?: { k: string; id: string; why: string }[];
}

interface Taken {
  kind: SyncKind;
  admitted: Admitted;
  arrival: Arrival;
  existed: boolean;
  written: Written;
  /** As it stands here now. */
  unit: SyncUnit;
}

/** Takes in what another device sends. One record that fails spoils no other. */
export async function applyUnits(records: SyncRecords, params: unknown, from: SyncPeer): Promise<ApplyAnswer> {
  const { units, seen } = asObject(params);
  const given: unknown[] = Array.isArray(units) ? units : [];
  const wires = given
    .slice(0, maxUnits)
    .filter(isUnitWire)
    .filter(({ k }) => records.kind(k))
    .map((wire) => (wire.s === null && records.kind(wire.k)?.buries && wire.r ? { ...wire, s: wire.r } : wire));
  const isWhole = given.length <= maxUnits && given.every(isUnitWire);
  const failed: NonNullable<ApplyAnswer['failed']> = [];
  const taken: Taken[] = [];

  await records.settleMany();
  const waiting = inOrder(records, wires);
  while (waiting.length > 0) {
    const unit = waiting[0] as SyncUnitWire;
    const step = records.kind(unit.k)?.isOutside ? takeOutside : takeSlice;
    const result = await step(records, waiting, from);
    taken.push(...result.taken);
    failed.push(...result.failed);
    if (waiting.length > 0) await nextRound();
  }
  await completePartial(records, taken);
  announce(records, taken, from);
  if (seen !== undefined && isWhole) takeClaim(records, readVector(seen), from);
  return { seen: records.vector(), ...(failed.length > 0 && { failed }) };
}

/** Kind after kind, for a record names others of the kinds before it; within a kind the older first. */
function inOrder({ kinds }: SyncRecords, wires: SyncUnitWire[]): SyncUnitWire[] {
  const place = new Map(kinds.map(({ name }, at) => [name, at]));
  const createdAt = ({ s }: SyncUnitWire) => asNumber(s?.created_at) ?? 0;
  return wires.sort((a, b) => (place.get(a.k) ?? 0) - (place.get(b.k) ?? 0) || createdAt(a) - createdAt(b));
}

interface Step {
  taken: Taken[];
  failed: NonNullable<ApplyAnswer['failed']>;
}

/** As many records of the database as fit into one short transaction. */
function takeSlice(records: SyncRecords, waiting: SyncUnitWire[], from: SyncPeer): Step {
  const { db } = records.services;
  const step: Step = { taken: [], failed: [] };
  records.settle();
  const until = performance.now() + sliceMs;
  db.tx(() => {
    while (waiting.length > 0 && performance.now() < until) {
      const kind = records.kind((waiting[0] as SyncUnitWire).k);
      if (!kind || kind.isOutside) break;
      const unit = waiting.shift() as SyncUnitWire;
      try {
        const taken = db.tx(() => takeRecord(records, kind, unit, from));
        if (taken) step.taken.push(taken);
      } catch (error) {
        if (isForRemoved(records, error)) continue;
        step.failed.push({ k: unit.k, id: unit.id, why: records.notStored(unit, from, error) });
      }
    }
  });
  return step;
}

/** A line for a chat that was removed: nobody will ever want it. */
function isForRemoved({ units }: SyncRecords, error: unknown): boolean {
  return error instanceof NotHereYet && units.get(error.kind, error.key)?.gone === true;
}

function takeRecord(records: SyncRecords, kind: RecordKind, unit: SyncUnitWire, from: SyncPeer): Taken | undefined {
  const admitted = records.services.sync.gates.incoming(unit, from);
  if (!admitted) return undefined;
  const { wire } = admitted;
  const judged = judge(records, kind, admitted, from);
  if (judged !== 'new') return judged;
  const arrival = arrivalOf(records, admitted, from);
  const existed = kind.has(wire.id);
  let written: Written;
  if (wire.s) written = kind.write(wire.id, wire.s, arrival, existed);
  else if (existed) kind.drop(wire.id, arrival);
  const now = wire.s && written !== 'kept' ? (kind.read(wire.id) ?? wire.s) : wire.s;
  const stored = store(records, admitted, versionOf(records, kind, wire, now), written);
  followConsequences(records, stored);
  return { kind, admitted, arrival, existed, written, unit: stored };
}

async function takeOutside(records: SyncRecords, waiting: SyncUnitWire[], from: SyncPeer): Promise<Step> {
  const kind = records.kind(waiting[0]?.k ?? '') as OutsideKind;
  const others = kind.together ? waiting.slice(0, togetherAtOnce).findIndex(({ k }) => k !== kind.name) : 1;
  const steps = await Promise.all(
    waiting.splice(0, others < 0 ? togetherAtOnce : others).map((unit) => takeOne(records, kind, unit, from)),
  );
  return { taken: steps.flatMap(({ taken }) => taken), failed: steps.flatMap(({ failed }) => failed) };
}

async function takeOne(records: SyncRecords, kind: OutsideKind, unit: SyncUnitWire, from: SyncPeer): Promise<Step> {
  try {
    const taken = await records.inTurn(kind, unit.id, async () => {
      const admitted = records.services.sync.gates.incoming(unit, from);
      if (!admitted) return undefined;
      const { wire } = admitted;
      const judged = judge(records, kind, admitted, from);
      if (judged !== 'new') return judged;
      const arrival = arrivalOf(records, admitted, from);
      const existed = await kind.has(wire.id);
      let written: Written;
      if (wire.s) written = await kind.write(wire.id, wire.s, arrival, existed);
      else if (existed) await kind.drop(wire.id, arrival);
      const now = wire.s && written !== 'kept' ? ((await kind.read(wire.id)) ?? wire.s) : wire.s;
      const version = store(records, admitted, versionOf(records, kind, wire, now), written);
      return { kind, admitted, arrival, existed, written, unit: version } satisfies Taken;
    });
    return { taken: taken ? [taken] : [], failed: [] };
  } catch (error) {
    return { taken: [], failed: [{ k: unit.k, id: unit.id, why: records.notStored(unit, from, error) }] };
  }
}

/** Whether the version is news here. One that says the same as ours passes its stamp on, or others would never get it. */
function judge(records: SyncRecords, kind: SyncKind, { wire, person }: Admitted, from: SyncPeer): 'new' | undefined {
  const { numbers } = records.services;
  const local = records.units.get(kind.name, wire.id);
  records.holes.filled({ kind: wire.k, key: wire.id }, (hole) => compareForApply(numbers, hole, wire) <= 0);
  if (!local) return 'new';
  const isRemoval = wire.s === null || kind.removal?.(wire.s) === true;
  const isSettled = kind.staysRemoved && local.gone !== isRemoval;
  if (isSettled ? local.gone : compareForApply(numbers, wire, local) <= 0) return undefined;
  const isSame = isRemoval ? local.gone : !local.gone && wire.s && local.h === records.hash(kind, wire.s);
  if (!isSame) return 'new';
  if (person) return undefined;
  const adopted = { ...local, v: wire.v, at: wire.at };
  records.units.put(kind.name, wire.id, adopted);
  records.services.db.afterCommit(() => records.onVersion(adopted, from));
  return undefined;
}

function arrivalOf(records: SyncRecords, { wire, person }: Admitted, from: SyncPeer): Arrival {
  const local = records.units.get(wire.k, wire.id);
  return { from, at: wire.at, first: wire.f === 1 && !person, local: local && { v: local.v, at: local.at } };
}

function versionOf(
  records: SyncRecords,
  kind: SyncKind,
  { id, v, at }: SyncUnitWire,
  state: SyncUnitWire['s'],
): SyncUnit {
  const gone = state === null || kind.removal?.(state) === true;
  return { kind: kind.name, key: id, v, at, gone, h: state ? records.hash(kind, state) : '' };
}

/** What a member's PC wrote, and what was merged here, is a version of this PC's own. */
function store(records: SyncRecords, { person }: Admitted, version: SyncUnit, written: Written): SyncUnit {
  if (person || written === 'merged') return records.stamp({ ...version, at: version.at + 1 });
  records.units.put(version.kind, version.key, version);
  return version;
}

/**
 * What applying one record changed in others is no news: every PC draws the same consequences. They keep their stamps, for
 * a newer one would beat what others have written since.
 */
function followConsequences(records: SyncRecords, applied: SyncUnit): void {
  const { db } = records.services;
  const marks = db.all<{ kind: string; key: string }>('SELECT kind, key FROM sync_marks');
  for (const { kind: name, key } of marks) {
    const [kind, unit] = [records.kind(name), records.units.get(name, key)];
    const isApplied = name === applied.kind && key === applied.key;
    if (!kind || kind.isOutside || (!unit && !isApplied)) continue;
    db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [name, key]);
    if (!unit || isApplied) continue;
    const state = kind.read(key);
    records.units.put(name, key, { ...unit, gone: !state, h: state ? records.hash(kind, state) : '' });
  }
}

/** What a record named may have come after it. */
async function completePartial(records: SyncRecords, taken: Taken[]): Promise<void> {
  const { db, log } = records.services;
  for (const { kind, admitted, arrival, written, unit } of taken) {
    const { id, s } = admitted.wire;
    if (written !== 'partial' || !s) continue;
    const isCurrent = () => records.units.get(kind.name, id)?.v === unit.v;
    try {
      if (kind.isOutside) await records.inTurn(kind, id, async () => isCurrent() && kind.write(id, s, arrival, true));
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
      log.warn('synced unit not completed', { kind: kind.name, key: id, error: String(error) });
    }
  }
}

function announce(records: SyncRecords, taken: Taken[], from: SyncPeer): void {
  const { log } = records.services;
  const about = ({ unit }: Taken) => ({ kind: unit.kind, key: unit.key });
  for (const item of taken) {
    const { kind, admitted, arrival, existed, unit } = item;
    if (admitted.wire.s === null) continue;
    guarded(
      log,
      'synced unit not announced',
      () => {
        admitted.arrived?.(existed);
        kind.emit(unit.key, arrival, existed);
      },
      about(item),
    );
  }
  for (const item of taken) {
    const { admitted, existed, written, unit } = item;
    guarded(log, 'synced unit not announced', () => admitted.follow?.(existed), about(item));
    const isOwn = admitted.person !== undefined || written === 'merged';
    if (written === 'kept') records.changed(unit.kind, unit.key);
    else records.onVersion(unit, isOwn ? undefined : from);
  }
}

/** The sender has sent all it had up to here: this device holds that too, but for what it could not store. */
function takeClaim(records: SyncRecords, claim: VersionVector, from: SyncPeer): void {
  const self = records.self();
  if (!self) return;
  const allowed = filterSources(claim, claimFilter(records.services.numbers, from, self));
  records.seen.raise(self.device, records.holes.lower(allowed));
  records.onClaim(from, allowed);
}
