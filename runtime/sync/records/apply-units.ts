import { attempt } from '../../../common/attempt.ts';
import { toJson } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asNumber, asObject } from '../../../common/json.ts';
import { isUnitWire } from '../../../common/records/read-sync-unit.ts';
import type { SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { stampSource } from '../../../common/stamps.ts';
import { guarded } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { NumbersDiffer } from '../../numbers/merge/numbers-differ.ts';
import { whileTaking } from '../../storage/arrived.ts';
import { staleHash } from '../../storage/sync-units/sync-units.ts';
import { HasChanged } from '../files/mirror/mirrored-tree.ts';
import { smallFileBytes } from '../files/pieces/ask-together.ts';
import { type NewRecord, NotHereYet, type OutsideKind, type RecordKind } from '../kinds/sync-kind.ts';
import { withoutDating } from '../parts/part-times.ts';
import type { Admitted } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { claimFilter, readHeldVersions } from './claims.ts';
import { filterSources, isDatedWithinReach } from './read-wire.ts';
import type { SyncRecords } from './sync-records.ts';
import { arrivalOf, filledHoles, followConsequences, type Taken, takeOutside, takeRecord } from './take-unit.ts';

/** How long other calls wait for a slice of records. */
const sliceMs = 30;
/** With more of them, each step of a call begins in a round of its own: to read the call has taken its time too. */
const few = 100;

const maxUnits = 20_000;
const togetherAtOnce = 16;
const smallAtOnce = 256;
/** To finish the transaction takes about as long again. */
const writeMs = sliceMs / 2;

/** So many that a slice stays short. */
const mostTogether = 100;

export interface ApplyAnswer {
  seen: VersionVector;
  failed?: Failure[];
}

interface Failure {
  k: string;
  id: string;
  why: string;
  /** It has changed again where it came from: no fault, and its next version is about to come. */
  changed?: true;
}

/** Takes in what another device sends. One record that fails spoils no other. `epoch`: when it came. */
export async function applyUnits(
  records: SyncRecords,
  params: unknown,
  from: SyncPeer,
  epoch: number,
): Promise<ApplyAnswer> {
  const { units, seen, starts } = asObject(params);
  const came: unknown[] = Array.isArray(units) ? units : [];
  const now = records.services.clock.now();
  const isWhole = (unit: unknown): unit is SyncUnitWire => isUnitWire(unit) && isDatedWithinReach(unit, now);
  const given = came.filter(isWhole);
  for (const left of given.slice(maxUnits)) records.missed(left, from);
  const waiting = inOrder(records, given.slice(0, maxUnits));
  const ids = new Set(waiting.map(({ id }) => id));
  const [taken, failed]: [Taken[], Failure[]] = [[], []];
  const claim = seen === undefined ? undefined : readHeldVersions(records, seen, from);

  /** What is left carries numbers that mean something else by then. */
  const refuseMoved = () => {
    if (records.epoch !== epoch) throw new OstrelError('unavailable', 'The numbers of users or devices have changed.');
  };
  await pauseForMany(waiting);
  await records.settleMany();
  refuseMoved();
  records.refuseOtherNumbers(from);
  const stamps = given.map(({ v }) => v);
  records.stamps.pcStarts.counted(from, stamps, claim ?? {}, starts);
  const isRead = (unit: unknown) => isWhole(unit) && records.kind(unit.k) !== undefined;
  passOver(
    records,
    came.filter((unit) => !isRead(unit)),
    from,
  );
  try {
    while (waiting.length > 0) {
      if (records.kind((waiting[0] as SyncUnitWire).k)?.isOutside)
        await takeNext(records, waiting, from, taken, failed);
      else whileTaking(ids, () => takeSlice(records, waiting, from, taken, failed));
      if (waiting.length > 0) await nextRound();
      refuseMoved();
    }
  } finally {
    if (records.epoch === epoch) await announce(records, taken);
  }
  refuseMoved();
  if (claim) takeClaim(records, claim, from);
  return { seen: records.vector(), ...(failed.length > 0 && { failed }) };
}

/** What only a newer app can read is asked for again once this one is updated. A device has a say only in what it may claim. */
function passOver(records: SyncRecords, units: unknown[], from: SyncPeer): void {
  const self = records.self();
  if (!self || units.length === 0) return;
  const mayClaim = claimFilter(records.services, from, self);
  const stamps = units.flatMap((unit) => {
    const { v } = asObject(unit);
    return typeof v === 'string' && mayClaim(stampSource(v) ?? '') ? v : [];
  });
  records.versions.passOver(stamps, records.services.clock.now());
}

/** Kind after kind, for a record names others of the kinds before it; within a kind the older first. */
function inOrder({ kinds }: SyncRecords, wires: SyncUnitWire[]): SyncUnitWire[] {
  const place = new Map<string, number>(kinds.map(({ name }, at) => [name, at]));
  const createdAt = ({ s }: SyncUnitWire) => asNumber(s?.created_at) ?? 0;
  return wires
    .filter(({ k }) => place.has(k))
    .map((wire) => (wire.s === null && wire.r && kinds[place.get(wire.k) ?? 0]?.buries ? { ...wire, s: wire.r } : wire))
    .sort((a, b) => Number(place.get(a.k)) - Number(place.get(b.k)) || createdAt(a) - createdAt(b));
}

/** As many records of the database as fit into one short transaction. */
function takeSlice(
  records: SyncRecords,
  waiting: SyncUnitWire[],
  from: SyncPeer,
  taken: Taken[],
  failed: Failure[],
): void {
  const { db } = records.services;
  const until = performance.now() + writeMs;
  let otherNumbers: unknown;
  /** So many of the next ones cannot be taken together. */
  let alone = 0;
  records.hasMoreToDo = false;
  records.settle();
  const take = () => {
    while (waiting.length > 0 && otherNumbers === undefined && !records.hasMoreToDo && performance.now() < until) {
      const kind = records.kind((waiting[0] as SyncUnitWire).k);
      if (!kind || kind.isOutside) break;
      const together = alone > 0 ? 1 : countTogether(kind, waiting);
      const news = together > 1 ? takeNew(records, kind, waiting.slice(0, together), from) : undefined;
      if (news) {
        waiting.splice(0, together);
        taken.push(...news);
        continue;
      }
      alone = Math.max(alone, together) - 1;
      const unit = waiting.shift() as SyncUnitWire;
      try {
        taken.push(...db.tx(() => takeRecord(records, kind, unit, from)));
      } catch (error) {
        if (error instanceof NumbersDiffer) otherNumbers = error;
        else if (!isForRemoved(records, error))
          failed.push({ k: unit.k, id: unit.id, why: records.notStored(unit, from, error) });
      }
    }
    followConsequences(records);
  };
  db.tx(() => withoutDating(db, take));
  if (otherNumbers !== undefined) throw otherNumbers;
}

/** How many of the next records may be taken together. */
function countTogether(kind: RecordKind, waiting: readonly SyncUnitWire[]): number {
  if (!kind.writeNew) return 1;
  const next = waiting.slice(0, mostTogether);
  const end = next.findIndex(({ k, s }) => k !== kind.name || s === null);
  return Math.max(1, end < 0 ? next.length : end);
}

/**
 * Records that this PC never had, together. Nothing, and nothing has happened, when one of them is known here, concerns
 * others, or fails: then each is taken by itself.
 */
function takeNew(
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

class NotPlain extends Error {}

/** A line for a chat that was removed: nobody will ever want it. */
function isForRemoved(records: SyncRecords, error: unknown): boolean {
  if (!(error instanceof NotHereYet) || !records.units.get(error.kind, error.key)?.gone) return false;
  const kind = records.kind(error.kind);
  return kind?.isOutside === true || !kind?.comesBack?.(error.key);
}

async function takeNext(
  records: SyncRecords,
  waiting: SyncUnitWire[],
  from: SyncPeer,
  taken: Taken[],
  failed: Failure[],
): Promise<void> {
  const { epoch } = records;
  const kind = records.kind(waiting[0]?.k ?? '') as OutsideKind;
  const next = waiting.splice(0, kind.together ? countAtOnce(waiting) : 1);
  const { taken: news, left } = await takeNewOutside(records, kind, next, from);
  taken.push(...news);
  if (records.epoch !== epoch) return;
  const take = async (unit: SyncUnitWire) => {
    try {
      taken.push(...(await takeOutside(records, kind, unit, from)));
    } catch (error) {
      // Of numbers that have moved meanwhile, nothing is noted: all of it comes again.
      if (records.epoch === epoch)
        failed.push({
          k: unit.k,
          id: unit.id,
          why: records.notStored(unit, from, error),
          ...(error instanceof HasChanged && { changed: true }),
        });
    }
  };
  await Promise.all(left.map(take));
}

/** Takes in those that were never here. What it leaves, for whatever reason, has to be taken one by one. */
async function takeNewOutside(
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

type Met = NewRecord & { unit: SyncUnitWire; admitted: Admitted };

function countAtOnce(waiting: readonly SyncUnitWire[]): number {
  const isNext = ({ k }: SyncUnitWire) => k === waiting[0]?.k;
  const isSmall = ({ s }: SyncUnitWire) => (asNumber(s?.size) ?? Number.POSITIVE_INFINITY) <= smallFileBytes;
  const next = waiting.slice(0, smallAtOnce);
  const most = next.every(isSmall) ? smallAtOnce : togetherAtOnce;
  const end = next.findIndex((unit) => !isNext(unit));
  return Math.min(most, end < 0 ? next.length : end);
}

/** The sender has sent all it had up to here: this device holds that too, but for what it could not store. */
function takeClaim(records: SyncRecords, claim: VersionVector, from: SyncPeer): void {
  const self = records.self();
  if (!self) return;
  const allowed = filterSources(claim, claimFilter(records.services, from, self));
  records.seen.raise(self.device, records.holes.lower(allowed));
  records.stamps.heardAll(from);
}

async function pauseForMany(items: readonly unknown[]): Promise<void> {
  if (items.length > few) await nextRound();
}

/** Tells this PC of what came, in pauses: its pages and services look at each record. */
async function announce(records: SyncRecords, taken: readonly Taken[]): Promise<void> {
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
