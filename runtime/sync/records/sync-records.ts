import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { latestTime } from '../../../common/records/read-sync-unit.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { stampSource } from '../../../common/stamps.ts';
import { appVersion } from '../../../common/version.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { isCeo } from '../../devices/company/company-rights.ts';
import type { NumberingResult } from '../../numbers/merge/numbering-result.ts';
import type { Services } from '../../services.ts';
import { canonicalHash } from '../../storage/sync-units/canonical-hash.ts';
import { SyncUnits, staleHash } from '../../storage/sync-units/sync-units.ts';
import { runForPc } from '../../visibility/caller.ts';
import { HasChanged } from '../files/mirror/mirrored-tree.ts';
import type { OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import { ComesAgain } from '../members/piles.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { type ApplyAnswer, applyUnits } from './apply-units.ts';
import { ChangeMarks } from './change-marks.ts';
import { claimFilter } from './claims.ts';
import { stampOutside, stampRecords } from './first-stamps.ts';
import { freshenHashes, isHashedLater } from './fresh-hashes.ts';
import { HeldThen } from './held-then.ts';
import { Holes } from './holes.ts';
import { askForLostRecords } from './lost-records.ts';
import { OtherVersions } from './other-versions.ts';
import { OutsideTurns } from './outside-turns.ts';
import { OwnStamps } from './own-stamps.ts';
import type { HeardStarts } from './pc-starts.ts';
import { deviceNumberOf, filterSources, userNumberOf, type Version } from './read-wire.ts';
import { SyncSeen } from './sync-seen.ts';
import { followWholeRestore, wholeRestoreAt } from './whole-restore.ts';

/** A person's edit is this much later than the version before it: room for the merges that linked PCs made of that. */
const editStep = 10;
const selfMs = 20;
/** More than a PC writes in years, and so more than a restore takes back. Counted on from any number, no stamps would be left. */
const mostForgotten = 10_000_000;
/** Few of all stamps, and more than a PC ever leaps whose disk is set back each night. */
const alwaysWithinReach = 10_000_000_000;

const fewVersions = 20;

const notAsked = 'lost records not asked for';

interface Change {
  key: string;
  at: number;
  state: JsonObject | undefined;
  gone: boolean;
}

/** The versions of all records that the company's devices share: stamps what changes here, and takes in what comes. */
export class SyncRecords {
  readonly units: SyncUnits;
  readonly seen: SyncSeen;
  readonly holes = new Holes();
  readonly stamps: OwnStamps;
  readonly heldThen = new HeldThen();
  readonly outside = new OutsideTurns();
  readonly versions: OtherVersions;
  /** The kinds of which each record has a stamp, and will get one by its mark. */
  readonly fullyStamped = new Set<string>();
  /** Grows with each renumbering: what was read before carries old numbers. */
  epoch = 0;
  /** What was just taken in has something done once it is stored, which takes longer than all the rest: others wait for it. */
  hasMoreToDo = false;
  /** Whoever carries units to other devices hears of each new version here; `from` has it already. */
  onVersion: (unit: SyncUnit, from?: SyncPeer) => void = () => {};
  /** Numbers have moved here: what waits for other devices carries old ones, and no link holds any more. */
  onRenumbered: () => void = () => {};
  readonly #byName: ReadonlyMap<string, SyncKind>;
  /** The devices that number users and devices as this one does. */
  readonly #agreed = new Set<string>();
  readonly #marks = new ChangeMarks(this);
  readonly #applying = new Map<string, SerialQueue>();
  #stamped: Promise<unknown> = Promise.resolve();
  #isAttached = false;
  #saidNoNumber = false;
  #self?: { peer: SyncPeer | undefined; until: number };

  constructor(
    readonly services: Pick<Services, 'db' | 'clock' | 'log' | 'numbers' | 'pcs' | 'sync'>,
    /** In the order in which they are sent and applied. */
    readonly kinds: readonly SyncKind[],
    private readonly version = appVersion,
  ) {
    this.units = new SyncUnits(services.db);
    this.seen = new SyncSeen(services.db);
    this.versions = new OtherVersions(services.db, version);
    this.stamps = new OwnStamps(services, this.seen);
    this.#byName = new Map(kinds.map((kind) => [kind.name, kind]));
    services.numbers.versions = this;
  }

  kind(name: string): SyncKind | undefined {
    return this.#byName.get(name);
  }

  self(): SyncPeer | undefined {
    // It is asked for at each step of each record.
    const now = performance.now();
    if (!this.#self?.peer || now > this.#self.until) this.#self = { peer: this.#readSelf(), until: now + selfMs };
    return this.#self.peer;
  }

  #readSelf(): SyncPeer | undefined {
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
    const { db } = this.services;
    // What was marked before there was another device is no edit: it is how this company began.
    if (!this.#hasUnits() && wholeRestoreAt(db) === undefined) db.run('DELETE FROM sync_marks');
    guarded(this.services.log, 'the restored company is not the latest', () => followWholeRestore(this));
    this.#isAttached = true;
    const asking = guarded(this.services.log, notAsked, () => askForLostRecords(this));
    this.#stamped = asking
      ? guardedAsync(this.services.log, notAsked, () => asking).then(() => this.stampRecords())
      : this.stampRecords();
    void this.stampOutside();
    const report = (kind: string, key: string, gone?: boolean) => this.changed(kind, key, gone);
    const stops = this.kinds.flatMap((kind) => kind.listen?.(report) ?? []);
    return () => {
      this.#isAttached = false;
      for (const stop of stops) stop();
    };
  }

  #hasUnits(): boolean {
    return this.services.db.get('SELECT 1 FROM sync_units LIMIT 1') !== undefined;
  }

  /** Before a company has its first other device, there are no versions. */
  #hasBegun(): boolean {
    return this.#isAttached || this.#hasUnits();
  }

  /** Resolves once every record of the database has its stamp and its hash. */
  async stamped(): Promise<void> {
    await this.#stamped;
  }

  /** Resolves once each record of the kind has its hash: those of very many wait until somebody asks. */
  async hashed(name: string): Promise<void> {
    const kind = this.kind(name);
    if (kind && isHashedLater(kind))
      await guardedAsync(this.services.log, 'sync hashes not taken', () => freshenHashes(this, [kind]));
  }

  /** Both have merged the same lists of users and devices, so a number means the same to them. */
  agree({ id }: Pick<SyncPeer, 'id'>): void {
    this.#agreed.add(id);
  }

  /** Whatever carries numbers is taken only from a device that numbers alike: two records would become one, or one two. */
  refuseOtherNumbers({ id }: Pick<SyncPeer, 'id'>): void {
    if (!this.#agreed.has(id))
      throw new OstrelError('unavailable', 'The lists of users and devices have to be exchanged first.');
  }

  /** Stamps the bulk of what has changed in pauses; `settle` then has little left. */
  async settleMany(): Promise<void> {
    if (this.#hasBegun()) await this.#marks.settleMany();
  }

  /** Stamps what has changed since. Before each answer, sending and applying. */
  settle(): void {
    if (this.#hasBegun()) this.#marks.settle();
  }

  /** For a record of the database, as it is now. */
  recordChange(kind: RecordKind, key: string, at: number): void {
    kind.settle?.(key);
    this.record(kind, { key, at, state: kind.read(key), gone: !kind.has(key) });
  }

  /** Gives the record a new stamp if it changed. */
  record(kind: SyncKind, { key, at, state, gone }: Change): SyncUnit | undefined {
    const had = this.units.get(kind.name, key);
    const isWithdrawn = !state && !gone && kind.retracts === true && had !== undefined && !had.gone;
    if (!state && !gone && !isWithdrawn) return undefined;
    if (state) for (const other of kind.along?.(state) ?? []) this.changed(other.kind, other.key);
    const isGone = gone || isWithdrawn || (state !== undefined && kind.removal?.(state) === true);
    const h = state ? this.hash(kind, state) : '';
    if (had ? had.h === h && had.gone === isGone : isGone && !this.stamps.areIncomplete) return undefined;
    return this.stamp({ kind: kind.name, key, at: had ? Math.max(at, had.at + editStep) : at, gone: isGone, h });
  }

  /** The next stamp of this device. Its links hear of it in the same step: from now on this device says that it holds it. */
  stamp(version: Omit<SyncUnit, 'v'>): SyncUnit {
    const { db } = this.services;
    return db.tx(() => {
      const kind = this.kind(version.kind);
      if (!kind?.isOutside) kind?.keepTimes?.(version.key);
      const unit = { ...version, at: Math.min(version.at, latestTime), v: this.stamps.next() };
      this.units.put(unit.kind, unit.key, unit);
      const self = this.self();
      if (self && unit.gone && unit.kind === 'conversations') this.heldThen.heard(self, this.vector());
      db.afterCommit(() => this.onVersion(unit));
      return unit;
    });
  }

  /**
   * The last versions that a PC has made, as far as they stand here: that one tells by them whether it was set back. It may have
   * changed the very last record once more since then. Older apps read `last` alone.
   */
  lastOf(peer: SyncPeer): {
    last?: Version;
    lately: Version[];
    heard?: HeardStarts;
    starts: HeardStarts['starts'];
    atRemovals: VersionVector[];
  } {
    const latest = this.units.latestOf(`${peer.user}.${peer.device}`, fewVersions);
    const lately = latest.map(({ kind, key, v }) => ({ kind, key, v }));
    const { pcStarts } = this.stamps;
    const atRemovals = this.heldThen.of(this.self()?.device ?? 0);
    return { last: lately[0], lately, heard: pcStarts.heardOf(peer), starts: pcStarts.starts, atRemovals };
  }

  /** What another device holds of this one's versions, and the last of them. It makes none of them again. */
  countOn(held: VersionVector, lately: readonly Version[] = [], heard?: HeardStarts): void {
    const { db, numbers } = this.services;
    const device = numbers.self()?.device;
    const isWithinReach = (counted: number, user?: number) =>
      counted <= Math.max(numbers.counter(user) + mostForgotten, alwaysWithinReach);
    const vector = filterSources(
      held,
      (source) => deviceNumberOf(source) !== device || isWithinReach(Number(held[source]), userNumberOf(source)),
    );
    const known = heard && isWithinReach(heard.counted) ? heard : undefined;
    db.tx(() => {
      const missed = this.stamps.missed(vector, lately, known);
      this.stamps.reserve(missed.length, () => {
        for (const { kind, key } of missed) {
          const unit = this.units.get(kind, key);
          if (unit) this.stamp(unit);
        }
      });
      for (const [source, counter] of Object.entries(vector))
        if (deviceNumberOf(source) === device) numbers.atLeast(`${source}.${counter}`);
    });
  }

  /** Another PC tells its starts. */
  follow(peer: SyncPeer, starts: unknown): void {
    this.stamps.pcStarts.follow(peer, starts);
  }

  /**
   * A version of another device, which goes on to the others, even when it says nothing new here. Again in the same step:
   * whichever device claims it next, this one then says that it holds it.
   */
  adopt(version: SyncUnit, from: SyncPeer): SyncUnit {
    if (this.stamps.isMadeTwice(version.v)) return this.stamp(version);
    this.units.put(version.kind, version.key, version);
    this.services.db.afterCommit(() => this.onVersion(version, from));
    return version;
  }

  /** Versions of records that were never here. */
  adoptNew(versions: readonly SyncUnit[], from: SyncPeer): void {
    const [twice, once] = [true, false].map((is) => versions.filter(({ v }) => this.stamps.isMadeTwice(v) === is));
    this.units.add(once ?? []);
    this.services.db.afterCommit(() => {
      for (const version of once ?? []) this.onVersion(version, from);
    });
    for (const version of twice ?? []) this.stamp(version);
  }

  hash(kind: SyncKind, state: JsonObject): string {
    return canonicalHash(kind.compared?.(state) ?? state);
  }

  /** First stamps for records of the database that have none. */
  async stampRecords(): Promise<void> {
    await guardedAsync(this.services.log, 'sync units not stamped', async () => {
      await this.settleMany();
      this.settle();
      this.versions.follow(this, this.version);
      await stampRecords(this);
      await this.#freshenHashes();
    });
  }

  async #freshenHashes(): Promise<void> {
    const soon = this.kinds.filter((kind) => !isHashedLater(kind));
    await freshenHashes(this, soon);
  }

  /** Stamps what lies outside the database and has no unit yet. */
  async stampOutside({ refresh = true } = {}): Promise<void> {
    await stampOutside(this, refresh);
  }

  /** For changes that leave no mark. */
  changed(name: string, key: string, gone = false): void {
    const { db, clock, log } = this.services;
    const kind = this.kind(name);
    if (!kind || key === '' || !this.self()) return;
    if (this.outside.isArriving(name, key) && !(kind.isOutside && kind.together)) return;
    const [at, about] = [clock.now(), { kind: name, key }];
    const message = 'sync change not recorded';
    if (kind.isOutside) void guardedAsync(log, message, () => this.#changedOutside(kind, key, gone, at), about);
    else guarded(log, message, () => db.tx(() => this.recordChange(kind, key, at)), about);
  }

  #changedOutside(kind: OutsideKind, key: string, gone: boolean, at: number): Promise<void> {
    return this.outside.run(kind, key, async () => {
      const state = gone ? undefined : await kind.read(key);
      const isGone = gone || (!state && !(await kind.has(key)));
      if (this.self()) this.record(kind, { key, at, state, gone: isGone });
    });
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

  /**
   * Nothing for a unit that is out of date: its new version goes out by itself. A state that can't be read now throws. A
   * record of the database comes in this very step. `isStored`: the unit is as it stands in the database now. `known`: and
   * so is this state of it.
   */
  wireOf(
    given: SyncUnit,
    isStored = false,
    known?: JsonObject,
  ): SyncUnitWire | undefined | Promise<SyncUnitWire | undefined> {
    const kind = this.kind(given.kind);
    // What follows from other records changes its hash, but not its version.
    const unit = isStored ? given : this.units.get(given.kind, given.key);
    if (!kind || unit?.v !== given.v) return undefined;
    const state = unit.gone && !kind.removal ? undefined : (known ?? kind.read(unit.key));
    return state instanceof Promise
      ? state.then((read) => this.#wireWith(kind, unit, read))
      : this.#wireWith(kind, unit, state);
  }

  #wireWith(
    kind: SyncKind,
    { kind: k, key: id, v, at, gone, h }: SyncUnit,
    state: JsonObject | undefined,
  ): SyncUnitWire | undefined {
    if (!gone && !state) return undefined;
    if (state && h !== staleHash && this.hash(kind, state) !== h) {
      this.changed(k, id);
      return undefined;
    }
    if (gone && kind.buries && state) return { k, id, v, at, s: null, r: state };
    const dated = state && !kind.isOutside ? (kind.dated?.(id, state, at) ?? state) : state;
    return { k, id, v, at, s: dated ?? null };
  }

  /** The parameters of "sync.units", as they came. The records of one device are taken in one call after the other. */
  async apply(params: unknown, from: SyncPeer): Promise<ApplyAnswer> {
    const { epoch } = this;
    const turns = this.#applying.get(from.id) ?? new SerialQueue();
    this.#applying.set(from.id, turns);
    const take = async () => {
      await this.stamped();
      const answer = await runForPc(from.id, () => applyUnits(this, params, from, epoch));
      this.toDisk();
      return answer;
    };
    // A large file may take an hour to come, and records go on meanwhile.
    const hasFiles = asObjects(asObject(params).units).some(({ k }) => this.kind(asText(k))?.isOutside);
    return hasFiles ? take() : turns.run(take);
  }

  /** Nothing may leave this PC, or be confirmed, that a power cut could take back: others count on it. */
  toDisk(): void {
    this.services.db.toDisk();
  }

  /** What a device could not store, in words for the log of both. */
  notStored(unit: SyncUnitWire, from: SyncPeer, error: unknown): string {
    const why = errorText(error);
    const level = error instanceof HasChanged || error instanceof ComesAgain ? 'debug' : 'warn';
    if (this.missed(unit, from))
      this.services.log[level]('synced unit not applied', { kind: unit.k, key: unit.id, from: from.id, error: why });
    return why;
  }

  /** It has to come again. */
  missed(unit: SyncUnitWire, from: SyncPeer): boolean {
    const { numbers } = this.services;
    if (!this.#ofItsOwn(from)(unit)) return false;
    const isOwn = isCeo(numbers.user(from.user)) || from.user === this.self()?.user;
    return this.holes.add(unit, isOwn ? undefined : from.id);
  }

  /** Nothing of it is stored as it came. Had it to wait for another record, its device need not send it again. */
  seenTo(unit: SyncUnitWire, from: SyncPeer): void {
    const isReplaced = ({ v, at }: Pick<SyncUnitWire, 'v' | 'at'>) =>
      at <= unit.at && stampSource(v) === stampSource(unit.v) && this.#ofItsOwn(from)(unit);
    this.holes.filled(unit, isReplaced);
  }

  /** A device has a say only in the versions that it may claim, or it would keep others' coming for ever. */
  #ofItsOwn(from: SyncPeer): (unit: SyncUnitWire) => boolean {
    const self = this.self();
    const mayClaim = self && claimFilter(this.services, from, self);
    return ({ v }) => mayClaim?.(stampSource(v) ?? '') === true;
  }

  /** Numbers and ids have moved, and the versions with them. Some records read in the `journal`. */
  renumbered({ users, devices, ids, owners = [] }: NumberingResult, journal: Promise<void>): void {
    const { log } = this.services;
    this.#self = undefined;
    if (users.length + devices.length + ids.length + owners.length === 0) return;
    this.epoch++;
    this.#agreed.clear();
    this.heldThen.clear();
    this.holes.clear();
    this.fullyStamped.clear();
    const freshen = () => guardedAsync(log, 'sync hashes not renewed', () => this.#freshenHashes());
    this.#stamped = this.#stamped.then(() => journal).then(freshen);
    guarded(log, 'links not told of new numbers', () => this.onRenumbered());
  }
}
