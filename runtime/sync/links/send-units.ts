import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { namesFiles } from '../kinds/sync-kind.ts';
import type { SyncRecords } from '../records/sync-records.ts';
import { wholeRestoreAt } from '../records/whole-restore.ts';
import type { LongPaths } from './long-paths.ts';
import { type SyncLink, unitTag } from './sync-link.ts';
import type { UnitIsolation } from './unit-isolation.ts';

const maxCallLength = 1_000_000;
const sliceMs = 15;
const atOnce = 100;

export interface Sending {
  services: Pick<Services, 'sync' | 'db' | 'log'>;
  isolation: UnitIsolation;
  longPaths: LongPaths;
  /** What the device said to "sync.units". */
  heard(link: SyncLink, answer: unknown): void;
  /** What could not be read goes out later. */
  sendAgain(link: SyncLink): void;
}

interface How {
  /** Whether it is old history for a device that has nothing yet. */
  isFirst?: (unit: SyncUnit) => boolean;
  /** With these, the device has everything up to here. */
  claim?: VersionVector;
  /** `db.writes` when the units were read: until it grows, they are as they stand in the database. */
  readAt?: number;
  /** The first call's records, when they were read before. */
  ready?: Batch;
  /** What can be done while the device works on the first call. `isAll`: it holds all the units. */
  meanwhile?(isAll: boolean): Promise<void>;
}

/** Within a turn of the link: sends the records as they are now, in calls of bounded size. */
export async function sendUnits(
  sending: Sending,
  link: SyncLink,
  units: readonly SyncUnit[],
  how: How = {},
): Promise<void> {
  const { services, isolation, longPaths } = sending;
  const { gates } = services.sync;
  const { claim } = how;
  let { ready, meanwhile } = how;
  let at = 0;
  do {
    const batch = ready ?? (await nextBatch(sending, link, units.slice(at), how));
    ready = undefined;
    at += batch.passed;
    const seen = at >= units.length ? claim && claimable(sending, link, claim) : undefined;
    if (batch.wires.length === 0 && !seen) continue;
    const given = link.piecesGiven;
    let answer: unknown;
    try {
      const asked = batch.answer ?? sendBatch(sending, link, batch, seen);
      // What fails there fails again when it is due.
      [answer] = await Promise.all([asked, meanwhile?.(at >= units.length).catch(() => {})]);
      meanwhile = undefined;
    } catch (error) {
      const hasAnswered = error instanceof OstrelError && error.code !== 'unavailable' && error.code !== 'timeout';
      // It was at work on them, and goes on from there.
      if (link.piecesGiven === given || !haveFiles(services, batch)) {
        isolation.broke(link.peer.id, batch.units, hasAnswered);
      }
      throw error;
    }
    isolation.took(link.peer.id, batch.units);
    gates.sent(batch.wires, link.peer);
    longPaths.sent(batch.wires);
    if (claim && seen) link.claimed = JSON.stringify(claim);
    sending.heard(link, answer);
  } while (at < units.length);
  if (link.unread.size > 0) sending.sendAgain(link);
}

/** Says what the device answers. */
export function sendBatch({ services }: Sending, link: SyncLink, batch: Batch, seen?: VersionVector): Promise<unknown> {
  services.sync.records.toDisk();
  const { starts } = services.sync.records.stamps.pcStarts;
  const all = { units: batch.wires, ...(seen && { seen }), ...(starts !== link.toldStarts && { starts }) };
  const answer = haveFiles(services, batch) ? link.callWithFiles('sync.units', all) : link.call('sync.units', all);
  // Whoever waits for it hears of a failure.
  answer.catch(() => {});
  return answer;
}

function haveFiles({ sync }: Sending['services'], { units: [first] }: Batch): boolean {
  return first !== undefined && namesFiles(sync.records.kind(first.kind));
}

export interface Batch {
  /** It is on its way already. */
  answer?: Promise<unknown>;
  units: SyncUnit[];
  wires: SyncUnitWire[];
  /** How many of the given ones are dealt with. */
  passed: number;
}

/** Each record is read in the step in which the gate looks at it: what a person may see can change at any moment. */
export async function nextBatch(
  { services, isolation }: Sending,
  link: SyncLink,
  given: readonly SyncUnit[],
  { isFirst, readAt }: How,
): Promise<Batch> {
  const { log, sync } = services;
  const { id } = link.peer;
  const batch: Batch = { units: [], wires: [], passed: 0 };
  const units = given.slice(0, isolation.most(id, false));
  const [first] = units;
  const areSuspects = first !== undefined && isolation.isSuspect(id, first);
  const isOutside = (unit: SyncUnit | undefined) => unit && sync.records.kind(unit.kind)?.isOutside;
  let length = 0;
  let until = performance.now() + sliceMs;
  const ahead = new ReadAhead(sync.records, units);
  const restoredAt = wholeRestoreAt(services.db);
  /** Everybody had those lines before they were removed: nobody is told of them, or answers them again. */
  const hasReturned = ({ kind, at }: SyncUnit) => kind === 'messages' && at === restoredAt;
  for (const [at, unit] of units.entries()) {
    if (performance.now() > until) {
      await nextRound();
      ahead.forget();
      until = performance.now() + sliceMs;
    }
    if (batch.units.length >= isolation.most(id, areSuspects) || isolation.isSuspect(id, unit) !== areSuspects) break;
    // Reading those takes a while.
    if (isOutside(unit) !== isOutside(first)) break;
    if (!isolation.isHeld(id, unit)) {
      let wire: SyncUnitWire | undefined;
      try {
        const read = sync.records.wireOf(unit, readAt === services.db.writes, ahead.stateOf(at));
        wire = read instanceof Promise ? await read : read;
        link.unread.delete(unitTag(unit));
      } catch (error) {
        const { kind, key } = unit;
        log.warn('sync unit not read', { kind, key, error: String(error) });
        link.unread.set(unitTag(unit), unit);
      }
      const outgoing =
        wire && sync.gates.outgoing(isFirst?.(unit) || hasReturned(unit) ? { ...wire, f: 1 } : wire, link.peer);
      if (outgoing) {
        length += JSON.stringify(outgoing).length;
        // It is read again for the next call.
        if (length > maxCallLength && batch.wires.length > 0) break;
        batch.units.push(unit);
        batch.wires.push(outgoing);
      }
    }
    batch.passed++;
  }
  return batch;
}

/** Reads the next records together with the one that is asked for. What it has read counts in that same step alone. */
class ReadAhead {
  #kind = '';
  #end = 0;
  #states: ReadonlyMap<string, JsonObject> = new Map();

  constructor(
    private readonly records: SyncRecords,
    private readonly units: readonly SyncUnit[],
  ) {}

  /** Nothing for a record that has to be read by itself. */
  stateOf(at: number): JsonObject | undefined {
    const { kind: name = '', key = '' } = this.units[at] ?? {};
    if (at >= this.#end || name !== this.#kind) this.#read(at, name);
    return this.#states.get(key);
  }

  /** Time has passed: the records may be others by now. */
  forget(): void {
    this.#end = 0;
  }

  #read(at: number, name: string): void {
    const kind = this.records.kind(name);
    const next = this.units.slice(at, at + atOnce).filter((unit) => unit.kind === name);
    this.#kind = name;
    this.#end = at + atOnce;
    this.#states = (!kind?.isOutside && kind?.readMany?.(next.map(({ key }) => key))) || new Map();
  }
}

/** The device must go on lacking what was kept from it, or it would never come. */
function claimable({ isolation }: Sending, link: SyncLink, claim: VersionVector): VersionVector {
  const seen = { ...claim };
  const unread = [...link.unread.values()].map(({ v }) => v);
  for (const stamp of [...isolation.held(link.peer.id), ...unread]) {
    const [source = '', counter = 1] = [stampSource(stamp), parseStamp(stamp)?.counter];
    if (seen[source] !== undefined) seen[source] = Math.min(seen[source], counter - 1);
  }
  return seen;
}
