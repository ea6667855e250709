import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { PeerMethod } from '../../devices/company/company-rights.ts';
import type { Services } from '../../services.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import { namesFiles } from '../kinds/sync-kind.ts';
import { claimFilter, readHeldVersions } from '../records/claims.ts';
import { filterSources } from '../records/read-wire.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { LinkRetry } from './link-retry.ts';
import { type LinkingUp, linkUp } from './link-up.ts';
import { LongPaths } from './long-paths.ts';
import { NumbersExchange } from './numbers-exchange.ts';
import { SeenGossip } from './seen-gossip.ts';
import { sendUnits } from './send-units.ts';
import { SyncLink, unitTag } from './sync-link.ts';
import { UnitIsolation } from './unit-isolation.ts';

const lookMs = 300;
const slowMs = 20 * secondMs;
/** A file that another program holds open there, or a keychain that nobody opens here, may stay so for hours. */
const soonResends = 5;
/** To change a few files takes no longer. */
const fewFilesMs = secondMs;

type Named = Pick<SyncUnit, 'kind' | 'key'>;

interface Resends {
  /** The records that go out once more. */
  waiting: Set<string>;
  /** How often the record's version did. */
  tries: Map<string, { v?: string; count: number }>;
  /** How many pieces of files the device had fetched by then. */
  given: number;
}

type Needs = Pick<
  Services,
  'sync' | 'db' | 'kv' | 'bus' | 'clock' | 'log' | 'numbers' | 'pcs' | 'devices' | 'notifications'
>;

/** What an area does as devices come and go. A failure is logged, and ends nothing. */
export interface LinkPart {
  /**
   * After each complete link-up: the device has all that this one had. The parts that joined later wait. `isFresh`: it had
   * nothing before.
   */
  steady?(peer: SyncPeer, about: { isFresh: boolean }): void | Promise<void>;
  /** This one has all that the device had when the link came up, or has by now. */
  told?(deviceId: string): void;
  /** A PC or phone can be reached, before anything is exchanged. */
  online?(deviceId: string): void;
  offline?(deviceId: string): void;
}

/** The links over which records travel: one to each device that takes part in sync and can be reached. */
export class SyncLinks {
  readonly numbers: NumbersExchange;
  readonly gossip: SeenGossip;
  readonly retry: LinkRetry;
  readonly #links = new Map<string, SyncLink>();
  readonly #parts: LinkPart[] = [];
  readonly #resends = new WeakMap<SyncLink, Resends>();
  readonly #linkingUp: LinkingUp;
  readonly #isAsking = new Set<string>();
  /** Over which the lists are about to be exchanged once more. */
  readonly #agreeing = new WeakSet<SyncLink>();
  #lookTimer: unknown;
  #lookedAt = -1;

  constructor(
    private readonly services: Needs,
    private readonly timers: Timers = unrefTimers,
  ) {
    const { log } = services;
    this.numbers = new NumbersExchange(services);
    this.gossip = new SeenGossip({ services, timers, tell: (all) => this.#tell('sync.seen', { all }) });
    this.retry = new LinkRetry({
      services,
      timers,
      online: (deviceId, refresh) => this.online(deviceId, refresh),
      linkOf: (deviceId) => this.#links.get(deviceId),
    });
    this.#linkingUp = {
      services,
      isolation: new UnitIsolation(log),
      longPaths: new LongPaths(services),
      numbers: this.numbers,
      gossip: this.gossip,
      retry: this.retry,
      claimFor: (peer) => this.#claimFor(peer),
      opened: (link) => this.#opened(link),
      heard: (link, answer) => this.#heard(link, answer),
      toldAll: (link) => this.#toldAll(link),
      sendAgain: (link) => this.#sendAgain(link),
    };
  }

  /** Gives what takes the part out again. */
  join(part: LinkPart): () => void {
    this.#parts.push(part);
    return () => void this.#parts.splice(this.#parts.indexOf(part), 1);
  }

  tellPresence(deviceId: string, isOnline: boolean): void {
    this.#tellParts(deviceId, isOnline ? 'online' : 'offline');
  }

  /** From now on what changes here goes out. Gives what ends that. */
  attach(): () => void {
    const { records } = this.services.sync;
    records.onVersion = (unit, from) => this.push(unit, from);
    records.onRenumbered = () => this.#dropOutdated();
    let isAttached = true;
    const look = () => {
      if (isAttached) this.#lookTimer = this.timers.set(() => void this.#look().finally(look), lookMs);
    };
    look();
    return () => {
      isAttached = false;
      this.timers.clear(this.#lookTimer);
      records.onVersion = () => {};
      records.onRenumbered = () => {};
      for (const id of [...this.#links.keys()]) this.offline(id);
    };
  }

  /** Brings the link to that device up anew. Without `refresh`, what lies outside the database is not looked through. */
  online(deviceId: string, refresh = true): void {
    const { sync, log } = this.services;
    const [self, peer] = [sync.records.self(), sync.records.peer(deviceId)];
    if (!self || peer?.device === self.device) return;
    if (!peer) {
      if (this.numbers.mayPlace(deviceId)) void this.#askForPlace(deviceId, refresh);
      else log.info('sync skips a device without a number', { deviceId });
      return;
    }
    this.#links.get(deviceId)?.end();
    const link = new SyncLink(peer, this.services, (broken, error) => this.#broke(broken, error));
    this.#links.set(deviceId, link);
    this.retry.started(deviceId);
    void this.#linkUp(link, refresh);
  }

  offline(deviceId: string): void {
    this.#links.get(deviceId)?.end();
    this.#links.delete(deviceId);
    this.retry.offline(deviceId);
  }

  linked(deviceId: string): boolean {
    return this.#links.get(deviceId)?.isAlive ?? false;
  }

  /** The device has all that this one had when the link came up. */
  steady(deviceId: string): boolean {
    return this.linked(deviceId) && this.#links.get(deviceId)?.isSteady === true;
  }

  /** This one has all that the device had when the link came up. */
  hasHeard(deviceId: string): boolean {
    return this.linked(deviceId) && this.#links.get(deviceId)?.hasHeard === true;
  }

  /** Resolves once the link that is coming up is steady, or has ended. */
  async settled(deviceId: string): Promise<boolean> {
    return (await this.#links.get(deviceId)?.ready) ?? false;
  }

  /** Resolves once this one has all that the device had when the link came up. Says so, or that the link has ended. */
  async heard(deviceId: string): Promise<boolean> {
    return (await this.#links.get(deviceId)?.heard) ?? false;
  }

  /** The same, but no longer than a few seconds of each link. */
  async heardSoon(deviceId: string): Promise<void> {
    if (!this.hasHeard(deviceId)) await this.#links.get(deviceId)?.heardSoon;
  }

  /**
   * The device calls with records. To be called once they are taken in, when it said that these were all: it may have made
   * the call over an earlier link, and have changed much since.
   */
  hearing(deviceId: string): () => void {
    const link = this.#links.get(deviceId);
    return () => {
      if (link?.isAlive) this.#toldAll(link);
    };
  }

  /**
   * The record changed, and `from` has that already. It goes to the others as it stands here now: one that was stamped anew
   * since may have been told of before.
   */
  push({ kind, key }: Named, from?: SyncPeer): void {
    const links = [...this.#links.values()].filter(({ peer }) => peer.id !== from?.id);
    const unit = links.length > 0 ? this.services.sync.records.units.get(kind, key) : undefined;
    if (unit) for (const link of links) link.pending.add(unit);
  }

  /** Sends what waits, and resolves once it has gone out, files too. */
  async flush(): Promise<void> {
    await this.services.sync.records.settleMany();
    await Promise.all([...this.#links.values()].map((link) => this.#flushAll(link)));
  }

  /** At once, beside what is pending: the records as they are then. Whether they arrived. */
  async send(deviceId: string, units: readonly Pick<SyncUnitWire, 'k' | 'id'>[]): Promise<boolean> {
    const link = this.#links.get(deviceId);
    if (!link) return false;
    const records = units.map(({ k, id }) => ({ kind: k, key: id }));
    return this.#succeeds(link.inTurn(() => sendUnits(this.#linkingUp, link, this.#current(records))));
  }

  /** Calls another method once that device has all records that changed here before. Whether it answered. */
  async after(deviceId: string, method: PeerMethod, params: unknown): Promise<boolean> {
    if (!this.linked(deviceId) && this.services.devices.isOnline(deviceId)) this.online(deviceId);
    const link = this.#links.get(deviceId);
    if (!link || !(await link.opened)) return false;
    await this.#flush(link);
    // Whom it wakes there may need what was just saved here, but waits for no large file.
    await waitAtMost(fewFilesMs, link.isSteady ? this.#flushAll(link) : link.ready);
    return this.#succeeds(link.inTurn(() => link.call(method, params)));
  }

  /** Exchanges the lists once more with a device that is linked, as soon as it has caught up. */
  async agreeAnew(deviceId: string): Promise<void> {
    const link = this.#links.get(deviceId);
    if (!link || this.#agreeing.has(link)) return;
    this.#agreeing.add(link);
    if (!(await link.ready)) return;
    const exchange = () => {
      this.#agreeing.delete(link);
      return this.numbers.ask(link.peer, (ours) => link.call('sync.lists', ours));
    };
    await this.#succeeds(link.inTurn(exchange));
  }

  /** The device has just asked for our lists, so it can be reached. */
  wasAsked(deviceId: string): void {
    const link = this.#links.get(deviceId);
    if (!link) this.retry.later(deviceId, { delay: 0 });
    else if (!link.isSteady) link.wasAsked = true;
  }

  stop(): void {
    this.gossip.stop();
    for (const id of [...this.#links.keys()]) this.offline(id);
    this.retry.stop();
  }

  /** This PC belongs to the company of that one, and has numbers of its own time. */
  async #askForPlace(deviceId: string, refresh: boolean): Promise<void> {
    const { devices: mesh, log } = this.services;
    if (this.#isAsking.has(deviceId)) return;
    this.#isAsking.add(deviceId);
    try {
      await this.numbers.ask({ id: deviceId }, (ours) => mesh.call(deviceId, 'sync.lists', ours));
      this.online(deviceId, refresh);
    } catch (error) {
      log.info('switch to the company not done', { deviceId, error: errorText(error) });
      this.retry.later(deviceId, { refresh });
    } finally {
      this.#isAsking.delete(deviceId);
    }
  }

  async #linkUp(link: SyncLink, refresh: boolean): Promise<void> {
    const { log, kv, clock } = this.services;
    const { id, device } = link.peer;
    const slow = this.timers.set(() => {
      if (link.isAlive) log.info('sync link-up waits', { device, step: link.step, ms: slowMs });
    }, slowMs);
    try {
      const isFresh = await linkUp(this.#linkingUp, link, { refresh });
      link.becameSteady();
      this.retry.reset(id);
      log.info('linked device caught up', { deviceId: id, device: link.peer.device });
      kv.set(keptByDevice.linkedAt, String(link.peer.device), clock.now(), clock.now());
      void this.#flush(link);
      for (const part of [...this.#parts]) {
        if (!link.isAlive) break;
        const follow = () => part.steady?.(link.peer, { isFresh });
        await guardedAsync(log, 'a step after a link-up failed', follow, { deviceId: id });
      }
    } catch (error) {
      link.break(error);
    } finally {
      this.timers.clear(slow);
    }
  }

  /** Nobody tells of a change in the database: its marks lie there. A device that is slow holds up no other. */
  async #look(): Promise<void> {
    const { db, log, sync } = this.services;
    if (this.#links.size === 0 || db.writes === this.#lookedAt) return;
    await guardedAsync(log, 'changes were not stamped', () => sync.records.settleMany());
    for (const link of this.#links.values()) void this.#flush(link);
    this.#lookedAt = db.writes;
  }

  /** A link that is exchanging the lists follows by itself. */
  #dropOutdated(): void {
    for (const link of [...this.#links.values()])
      if (link.isOutdated && link.step !== 'lists') link.break(new Error('numbers have changed'));
  }

  /** While a link comes up, what changes waits: it may name what the device does not have yet. */
  #flush(link: SyncLink): Promise<boolean> {
    const { log, sync } = this.services;
    const { records } = sync;
    // With a full disk, say. It is tried again with the next change.
    const isSettled = guarded(log, 'changes were not stamped', () => {
      records.settle();
      return true;
    });
    if (!isSettled) return Promise.resolve(false);
    const isNews = (claim: VersionVector) => JSON.stringify(claim) !== link.claimed;
    if (!link.isOpen || (link.pending.size === 0 && !isNews(this.#claimFor(link.peer)))) return Promise.resolve(true);
    const step = async () => {
      link.flushing = undefined;
      records.settle();
      const units = link.pending.take(this.#kinds(false));
      const files = link.isSteady ? link.pending.take(this.#kinds(true)) : [];
      // What is still on its way would be claimed with the rest.
      const isAll = link.isSteady && files.length === 0 && !link.sendingFiles;
      const claim = isAll ? this.#claimFor(link.peer) : undefined;
      if (units.length > 0 || (claim && isNews(claim))) await sendUnits(this.#linkingUp, link, units, { claim });
      if (files.length > 0) this.#sendFiles(link, files);
    };
    link.flushing ??= this.#succeeds(link.inTurn(step));
    return link.flushing;
  }

  async #flushAll(link: SyncLink): Promise<void> {
    await this.#flush(link);
    await link.sendingFiles;
  }

  /** Once the device has the records that they belong to, such as their agent. */
  #sendFiles(link: SyncLink, files: readonly SyncUnit[]): void {
    const sending = this.#succeeds(link.inFileTurn(() => sendUnits(this.#linkingUp, link, files)));
    link.sendingFiles = sending;
    void sending.then(() => {
      if (link.sendingFiles !== sending) return;
      link.sendingFiles = undefined;
      void this.#flush(link);
    });
  }

  /** By name, in the order in which they go out. */
  #kinds(ofFiles: boolean): string[] {
    return this.services.sync.records.kinds.flatMap((kind) => (namesFiles(kind) === ofFiles ? kind.name : []));
  }

  #opened(link: SyncLink): void {
    if (link.isOpen) return;
    link.becameOpen();
    void this.#flush(link);
  }

  /** The device has fetched a piece of a file here. */
  gavePiece(deviceId: string): void {
    const link = this.#links.get(deviceId);
    if (link) link.piecesGiven++;
  }

  #claimFor(peer: SyncPeer): VersionVector {
    const { records } = this.services.sync;
    const self = records.self();
    if (!self) return {};
    return records.versions.withoutPassedOver(filterSources(records.vector(), claimFilter(this.services, self, peer)));
  }

  #toldAll(link: SyncLink): void {
    link.heardAll();
    this.#tellParts(link.peer.id, 'told');
  }

  #heard(link: SyncLink, answer: unknown): void {
    const { seen, failed } = asObject(answer);
    const vector = readHeldVersions(this.services.sync.records, seen, link.peer);
    for (const [source, counter] of Object.entries(vector))
      link.theirs[source] = Math.max(link.theirs[source] ?? 0, counter);
    this.gossip.heard(link.peer, vector);
    const failures = asObjects(failed).map(({ k, id, why, changed }) => ({
      kind: asText(k),
      key: asText(id),
      why,
      changed: changed === true,
    }));
    if (failures.length === 0) return;
    const faults = failures.flatMap(({ changed, ...fault }) => (changed ? [] : fault));
    if (faults.length > 0)
      this.services.log.warn('sync units not applied there', { deviceId: link.peer.id, failures: faults.slice(0, 5) });
    guarded(this.services.log, 'failed units not told', () => this.services.sync.gates.failed?.(failures, link.peer));
    this.#sendAgain(link, failures);
  }

  /** A version that failed there, or could not be read here, goes out again: soon at first, then ever more seldom. */
  #sendAgain(link: SyncLink, failures: readonly Named[] = []): void {
    const { units } = this.services.sync.records;
    const again = this.#resends.get(link) ?? { waiting: new Set(), tries: new Map(), given: 0 };
    this.#resends.set(link, again);
    // A file that came nearer did not fail: it goes on from there.
    const isNearer = link.piecesGiven > again.given;
    again.given = link.piecesGiven;
    const due = new Map<number, Named[]>();
    for (const unit of [...failures, ...link.unread.values()]) {
      const tag = unitTag(unit);
      if (again.waiting.has(tag)) continue;
      const v = units.get(unit.kind, unit.key)?.v;
      const tried = again.tries.get(tag);
      const isCounted = tried?.v === v && !(isNearer && namesFiles(this.services.sync.records.kind(unit.kind)));
      const count = (isCounted ? (tried?.count ?? 0) : 0) + 1;
      again.waiting.add(tag);
      again.tries.set(tag, { v, count });
      const later = count - soonResends;
      const delay = later > 0 ? backoffDelay(later, backoffTable.stuck) : backoffDelay(count, backoffTable.send);
      const together = due.get(delay) ?? [];
      together.push(unit);
      due.set(delay, together);
    }
    const { log, pcs } = this.services;
    const send = (records: readonly Named[]) => {
      if (!link.isAlive) return true;
      for (const record of records) again.waiting.delete(unitTag(record));
      // With what else waits, for they share one claim.
      for (const unit of this.#current(records)) link.pending.add(unit);
      void this.#flushAll(link).then(() => link.isAlive && pcs.emit(link.peer.id));
      return true;
    };
    for (const [delay, records] of due)
      this.timers.set(() => {
        if (!guarded(log, 'records were not sent again', () => send(records))) this.#sendAgain(link, records);
      }, delay);
  }

  /** The kinds of which records have failed at that device for minutes. */
  untaken(deviceId: string): string[] {
    const link = this.#links.get(deviceId);
    const { waiting = [], tries } = (link && this.#resends.get(link)) ?? {};
    const late = [...waiting].filter((tag) => (tries?.get(tag)?.count ?? 0) > soonResends);
    return [...new Set(late.map((tag) => tag.slice(0, tag.indexOf('/'))))];
  }

  #current(records: readonly Named[]): SyncUnit[] {
    const { sync } = this.services;
    sync.records.settle();
    return records.flatMap(({ kind, key }) => sync.records.units.get(kind, key) ?? []);
  }

  #tellParts(deviceId: string, what: 'online' | 'offline' | 'told'): void {
    for (const part of [...this.#parts]) {
      const tell = () => part[what]?.(deviceId);
      guarded(this.services.log, 'a part of sync did not follow a device', tell, { deviceId });
    }
  }

  #tell(method: PeerMethod, params: unknown): void {
    for (const link of this.#links.values()) {
      if (link.isSteady) void this.#succeeds(link.inTurn(() => link.call(method, params)));
    }
  }

  /** The link breaks by itself, and comes up again. */
  async #succeeds(step: Promise<unknown>): Promise<boolean> {
    return step.then(
      () => true,
      () => false,
    );
  }

  #broke(link: SyncLink, error: unknown): void {
    const { id } = link.peer;
    if (this.#links.get(id) !== link) return;
    this.#links.delete(id);
    const about = link.isSteady ? {} : { step: link.step };
    const message = link.isSteady ? 'sync link broke' : 'link-up not complete';
    this.services.log.info(message, { deviceId: id, ...about, error: errorText(error) });
    guarded(this.services.log, 'a sync link is not tried again', () =>
      this.retry.later(id, link.wasAsked || link.isOutdated ? { delay: 0 } : { error }),
    );
  }
}
