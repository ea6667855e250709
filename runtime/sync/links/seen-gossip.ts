import { asObjects, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { readVector } from '../../../common/records/read-sync-unit.ts';
import type { VersionVector } from '../../../common/records/sync-unit.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { isCeo } from '../../devices/company/company-rights.ts';
import type { Services } from '../../services.ts';
import { bothKeepCompany, ofKnownSources, readHeldVersions } from '../records/claims.ts';
import { mostKept } from '../records/held-then.ts';
import { readHeardStarts } from '../records/pc-starts.ts';
import { readVersions } from '../records/read-wire.ts';
import { sweepTombstones } from '../records/tombstones.ts';
import type { SyncPeer } from '../sync-peer.ts';

const tellMs = 500;

interface Parts {
  services: Pick<Services, 'sync' | 'numbers' | 'bus' | 'log' | 'db'>;
  timers: Timers;
  /** Tells every device in reach what each one holds. */
  tell(all: Record<string, VersionVector>): void;
}

/** Spreads what each device holds, so that all know what nobody needs any more, and who has read a line. */
export class SeenGossip {
  #timer: unknown;
  #told = '';
  #isStopped = false;

  constructor(private readonly parts: Parts) {}

  /** What a device says of itself, and what it has heard of this one. */
  heard(
    from: SyncPeer,
    vector: VersionVector,
    { last, lately = [last], heard, starts, atRemovals }: JsonObject = {},
  ): void {
    const { sync, db } = this.parts.services;
    const isTrusted = this.#isTrusted(from);
    const isAlike = bothKeepCompany(this.parts.services, sync.records.self(), from);
    if (isTrusted && isAlike) {
      sync.records.countOn(vector, readVersions(lately), readHeardStarts(heard));
      sync.records.follow(from, starts);
    } else if (isTrusted) sync.records.countOn(vector);
    const held = isTrusted ? vector : ofKnownSources(db, vector);
    for (const earlier of asObjects(atRemovals).slice(-mostKept))
      sync.records.heldThen.heard(from, readHeldVersions(sync.records, earlier, from));
    sync.records.heldThen.heard(from, held);
    if (sync.records.seen.raise(from.device, held)) this.grew();
  }

  /** What it says of all. Nobody takes a member's device at its word for others. */
  merge(from: SyncPeer, all: unknown): void {
    const { sync, numbers } = this.parts.services;
    const self = sync.records.self();
    if (!self || !isPlainObject(all) || !this.#isTrusted(from)) return;
    let hasRisen = false;
    for (const [key, value] of Object.entries(all)) {
      const vector = readVector(value);
      const device = numbers.device(Number(key));
      if (device?.n === self.device) sync.records.countOn(vector);
      else if (device && device.removedAt === undefined)
        hasRisen = sync.records.seen.raise(device.n, vector) || hasRisen;
    }
    if (hasRisen) this.grew();
  }

  /** Some device may hold more than before. */
  grew(): void {
    const { timers, services } = this.parts;
    if (this.#isStopped) return;
    this.#timer ??= timers.set(() => {
      this.#timer = undefined;
      const all = services.sync.records.seen.all();
      const text = JSON.stringify(all);
      if (text === this.#told) return;
      this.#told = text;
      guarded(services.log, 'what other devices hold was not told', () => services.bus.emit('sync.seen', {}));
      this.parts.tell(all);
      sweepTombstones(services.sync.records);
    }, tellMs);
  }

  /** For good: a call may still be under way, and the data file is closed. */
  stop(): void {
    this.#isStopped = true;
    this.parts.timers.clear(this.#timer);
    this.#timer = undefined;
  }

  #isTrusted({ user }: SyncPeer): boolean {
    const { sync, numbers } = this.parts.services;
    return user === sync.records.self()?.user || isCeo(numbers.user(user));
  }
}
