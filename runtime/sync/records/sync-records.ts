import { errorText } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { canonicalHash } from '../../storage/sync-units/canonical-hash.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import type { OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { type ApplyAnswer, applyUnits } from './apply-units.ts';
import { Holes } from './holes.ts';
import { SyncSeen } from './sync-seen.ts';

/** A person's edit is this much later than the version before it: room for the merges that linked PCs made of that. */
const editStep = 10;
const latestTime = 8.64e15;
const marksAtOnce = 500;
const keysAtOnce = 2000;

interface Mark {
  kind: string;
  key: string;
  at: number;
}

interface Change {
  kind: string;
  key: string;
  at: number;
  state: JsonObject | undefined;
  gone: boolean;
  /** Two versions became one here, which has to lose against the next edit of either. */
  isMerge?: boolean;
}

/** The versions of all records that the company's devices share: stamps what changes here, and takes in what comes. */
export class SyncRecords {
  readonly units: SyncUnits;
  readonly seen: SyncSeen;
  readonly holes = new Holes();
  /** Grows with each renumbering: what was read before carries old numbers. */
  epoch = 0;
  /** Whoever carries units to other devices hears of each new version here; `from` has it already. */
  onVersion: (unit: SyncUnit, from?: SyncPeer) => void = () => {};
  /** A device said that it has sent all it had. */
  onClaim: (from: SyncPeer, claim: VersionVector) => void = () => {};
  readonly #byName: ReadonlyMap<string, SyncKind>;
  readonly #queues = new Map<string, { queue: SerialQueue; waiting: number }>();
  #stamped: Promise<unknown> = Promise.resolve();
  #saidNoNumber = false;
  #onDisk = -1;

  constructor(
    readonly services: Pick<Services, 'db' | 'clock' | 'log' | 'numbers' | 'pcs' | 'sync'>,
    /** In the order in which they are sent and applied. */
    readonly kinds: readonly SyncKind[],
  ) {
    this.units = new SyncUnits(services.db);
    this.seen = new SyncSeen(services.db);
    this.#byName = new Map(kinds.map((kind) => [kind.name, kind]));
  }

  kind(name: string): SyncKind | undefined {
    return this.#byName.get(name);
  }

  self(): SyncPeer | undefined {
    const { numbers, pcs, log } = this.services;
    const [own, row] = [numbers.self(), pcs.self()];
    if (own && row && numbers.user(own.user)) return { id: row.id, ...own };
    if (!this.#saidNoNumber) log.warn('sync waits: this device has no number yet');
    this.#saidNoNumber = true;
    return undefined;
  }

  /** The device with that row, while it takes part in sync. */
  peer(deviceId: string): SyncPeer | undefined {
    const { numbers, pcs } = this.services;
    const key = pcs.store.get(deviceId)?.publicKey;
    const device = key ? numbers.deviceByKey(key) : undefined;
    if (!device || device.removedAt !== undefined) return undefined;
    const user = numbers.user(device.user);
    return user && user.status !== 'removed' ? { id: deviceId, device: device.n, user: device.user } : undefined;
  }

  /** What this device holds. */
  vector(): VersionVector {
    const self = this.self();
    return self ? this.seen.of(self.device) : {};
  }

  /** Starts to follow changes, and stamps what has no stamp yet. */
  attach(): () => void {
    const { db, log } = this.services;
    // What was marked before there was another device is no edit: it is how this company began.
    if (!db.get('SELECT 1 FROM sync_units LIMIT 1')) db.run('DELETE FROM sync_marks');
    this.#stamped = guardedAsync(log, 'sync units not stamped', () => this.stampRecords());
    void this.stampOutside();
    const report = (kind: string, key: string, gone?: boolean) => this.changed(kind, key, gone);
    const stops = this.kinds.flatMap((kind) => kind.listen?.(report) ?? []);
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** Resolves once every record of the database has its first stamp. */
  async stamped(): Promise<void> {
    await this.#stamped;
  }

  /** Takes the bulk of many marks in pauses; `settle` then has little left. */
  async settleMany(): Promise<void> {
    while (this.#marked(marksAtOnce).length === marksAtOnce && this.self()) {
      this.#settleSome(marksAtOnce);
      await nextRound();
    }
  }

  /** Stamps what was marked since. Before each answer, sending and applying. */
  settle(): void {
    while (this.#marked(1).length > 0 && this.self()) this.#settleSome(marksAtOnce);
  }

  #marked(limit: number): Mark[] {
    return this.services.db.all('SELECT kind, key, at FROM sync_marks LIMIT +?', [limit]);
  }

  #settleSome(limit: number): void {
    const { db, log } = this.services;
    const marks = this.#marked(limit).sort((a, b) => a.at - b.at);
    const stamped = db.tx(() =>
      marks.flatMap(({ kind: name, key, at }) => {
        db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [name, key]);
        const kind = this.kind(name);
        if (!kind || kind.isOutside) return [];
        const stamp = () => db.tx(() => this.#recordOf(kind, key, at));
        return guarded(log, 'sync change not recorded', stamp, { kind: name, key }) ?? [];
      }),
    );
    db.afterCommit(() => {
      for (const unit of stamped) this.onVersion(unit);
    });
  }

  #recordOf(kind: RecordKind, key: string, at: number, isMerge = false): SyncUnit | undefined {
    kind.settle?.(key);
    return this.record(kind, { kind: kind.name, key, at, state: kind.read(key), gone: !kind.has(key), isMerge });
  }

  /** Gives the record a new stamp if it changed. */
  record(kind: SyncKind, { key, at, state, gone, isMerge }: Change): SyncUnit | undefined {
    const had = this.units.get(kind.name, key);
    const isWithdrawn = !state && !gone && kind.retracts === true && had !== undefined && !had.gone;
    if (!state && !gone && !isWithdrawn) return undefined;
    if (state) for (const other of kind.along?.(state) ?? []) this.changed(other.kind, other.key);
    const isGone = gone || isWithdrawn || (state !== undefined && kind.removal?.(state) === true);
    const h = state ? this.hash(kind, state) : '';
    if (had ? had.h === h && had.gone === isGone : isGone) return undefined;
    const next = had ? Math.max(at, had.at + (isMerge ? 1 : editStep)) : at;
    return this.stamp({ kind: kind.name, key, at: Math.min(next, latestTime), gone: isGone, h });
  }

  /** The next stamp of this device. */
  stamp(version: Omit<SyncUnit, 'v'>): SyncUnit {
    const { numbers } = this.services;
    const unit = { ...version, v: numbers.next() };
    this.units.put(unit.kind, unit.key, unit);
    this.seen.note(numbers.self()?.device ?? 0, unit.v);
    return unit;
  }

  hash(kind: SyncKind, state: JsonObject): string {
    return canonicalHash(kind.compared?.(state) ?? state);
  }

  /** First stamps for records of the database that have none, oldest kinds first. */
  async stampRecords(): Promise<void> {
    const { log } = this.services;
    await this.settleMany();
    this.settle();
    for (const kind of this.kinds) {
      if (kind.isOutside) continue;
      await guardedAsync(
        log,
        'sync units not stamped',
        async () => {
          for (let keys = kind.keys(); keys.length > 0; keys = keys.slice(keysAtOnce)) {
            this.#stampFirst(kind, keys.slice(0, keysAtOnce));
            if (keys.length > keysAtOnce) await nextRound();
          }
        },
        { kind: kind.name },
      );
    }
  }

  #stampFirst(kind: RecordKind, keys: string[]): void {
    const { db, numbers } = this.services;
    const self = this.self();
    if (!self) return;
    db.tx(() => {
      const entries = this.units.missing(kind.name, keys).flatMap((key) => {
        const state = kind.read(key);
        return state ? [[key, this.hash(kind, state)] as [string, string]] : [];
      });
      if (entries.length === 0) return;
      const [source, base] = [`${self.user}.${self.device}`, numbers.counter()];
      numbers.atLeast(`${source}.${base + entries.length}`);
      this.units.putExisting(kind.name, source, base, entries);
      this.seen.note(self.device, `${source}.${base + entries.length}`);
    });
  }

  /** Stamps what lies outside the database and has no unit yet. */
  async stampOutside({ refresh = true } = {}): Promise<void> {
    const { log } = this.services;
    for (const kind of this.kinds) {
      if (!kind.isOutside) continue;
      await guardedAsync(log, 'sync units not stamped', () => this.#stampOutside(kind, refresh), { kind: kind.name });
    }
  }

  async #stampOutside(kind: OutsideKind, refresh: boolean): Promise<void> {
    if (!this.self()) return;
    const known = (key: string) => this.units.get(kind.name, key) !== undefined;
    if (refresh) await kind.refresh?.((name, key, gone) => known(key) && this.changed(name, key, gone));
    for (const key of this.units.missing(kind.name, await kind.keys())) {
      await this.inTurn(kind, key, async () => {
        const state = await kind.read(key);
        if (!state || known(key) || !this.self()) return;
        // Other links may be up already.
        this.onVersion(this.stamp({ kind: kind.name, key, at: 0, gone: false, h: this.hash(kind, state) }));
      });
    }
  }

  /** For changes that leave no mark. */
  changed(name: string, key: string, gone = false): void {
    const { db, clock, log } = this.services;
    const kind = this.kind(name);
    if (!kind || key === '' || !this.self()) return;
    if (!kind.isOutside) {
      const stamp = () => db.tx(() => this.#recordOf(kind, key, clock.now()));
      const unit = guarded(log, 'sync change not recorded', stamp, { kind: name, key });
      if (unit) db.afterCommit(() => this.onVersion(unit));
      return;
    }
    const at = clock.now();
    void guardedAsync(log, 'sync change not recorded', () => this.#changedOutside(kind, key, gone, at), {
      kind: name,
      key,
    });
  }

  #changedOutside(kind: OutsideKind, key: string, gone: boolean, at: number): Promise<void> {
    return this.inTurn(kind, key, async () => {
      const state = gone ? undefined : await kind.read(key);
      const isGone = gone || (!state && !(await kind.has(key)));
      const unit = this.self() && this.record(kind, { kind: kind.name, key, at, state, gone: isGone });
      if (unit) this.onVersion(unit);
    });
  }

  /**
   * One step at a time for each record outside the database. What an arrival causes there is looked at after it, and found
   * to be told already; somebody's edit meanwhile is not lost.
   */
  async inTurn<Result>(kind: OutsideKind, key: string, step: () => Promise<Result>): Promise<Result> {
    const tag = `${kind.name}/${key}`;
    const place = this.#queues.get(tag) ?? { queue: new SerialQueue(), waiting: 0 };
    this.#queues.set(tag, place);
    place.waiting++;
    try {
      return await place.queue.run(step);
    } finally {
      if (--place.waiting === 0) this.#queues.delete(tag);
    }
  }

  /** The current version, once its latest change is stamped. */
  async unitOf(name: string, key: string): Promise<SyncUnitWire | undefined> {
    const kind = this.kind(name);
    if (!kind) return undefined;
    if (kind.isOutside) await this.#changedOutside(kind, key, false, this.services.clock.now());
    else this.settle();
    const unit = this.units.get(name, key);
    return unit && !unit.gone ? this.wireOf(unit) : undefined;
  }

  /** Nothing for a unit that is out of date: its new version goes out by itself. A state that can't be read now throws. */
  async wireOf({ kind: name, key, v, at, gone, h }: SyncUnit): Promise<SyncUnitWire | undefined> {
    const kind = this.kind(name);
    if (!kind) return undefined;
    const state = gone && !kind.removal ? undefined : await kind.read(key);
    if (!gone && !state) return undefined;
    if (state && this.hash(kind, state) !== h) {
      this.changed(name, key);
      return undefined;
    }
    if (gone && kind.buries && state) return { k: name, id: key, v, at, s: null, r: state };
    return { k: name, id: key, v, at, s: state ?? null };
  }

  /** The parameters of "sync.units", as they came. */
  async apply(params: unknown, from: SyncPeer): Promise<ApplyAnswer> {
    await this.stamped();
    const answer = await applyUnits(this, params, from);
    this.toDisk();
    return answer;
  }

  /** Nothing may leave this PC, or be confirmed, that a power cut could take back: others count on it. */
  toDisk(): void {
    const { db } = this.services;
    if (this.#onDisk === db.writes) return;
    db.raw.pragma('synchronous = FULL');
    try {
      const sql = `INSERT INTO kv (ns, key, value, updated_at) VALUES ('sync', 'on-disk', '1', 1)
        ON CONFLICT DO UPDATE SET updated_at = updated_at + 1`;
      db.run(sql);
    } finally {
      db.raw.pragma('synchronous = NORMAL');
    }
    this.#onDisk = db.writes;
  }

  /** What a device could not store, in words for the log of both. */
  notStored(unit: SyncUnitWire, from: SyncPeer, error: unknown): string {
    const why = errorText(error);
    this.services.log.warn('synced unit not applied', { kind: unit.k, key: unit.id, from: from.id, error: why });
    this.holes.add(unit);
    return why;
  }
}
