import { copyFileSync, rmSync, writeFileSync } from 'node:fs';
import { onTestFinished, vi } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { servicesIn, testServices } from '../../../tests/support/test-services.ts';
import { fitDatabase } from '../../backup/restore/fit-database.ts';
import { fitToOtherPcs } from '../../backup/restore/whole-company.ts';
import { afterLeaving } from '../../devices/company/has-left.ts';
import { settleDeviceRelations } from '../../devices/company/relations.ts';
import type { PeerHandler } from '../../devices/link/peer-method-roles.ts';
import type { PeerCallOptions } from '../../devices/link/peer-rpc.ts';
import { replaceSelf } from '../../numbers/replace-self.ts';
import { registerMembersPeer } from '../../rpc/chats/colleagues/members-peer.ts';
import type { Services } from '../../services.ts';
import { runShutdownSteps } from '../../start/run-shutdown-steps.ts';
import { shutdownSteps } from '../../start/shutdown-steps.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { WorkStopSwitch } from '../../work-stop/work-stop-switch.ts';
import { syncKinds } from '../kinds/sync-kinds.ts';
import { removeLeftThreads } from '../kinds/tables/task-threads.ts';
import { syncMethods } from '../links/peer-methods.ts';
import { SyncLinks } from '../links/sync-links.ts';
import { SyncRecords } from '../records/sync-records.ts';
import { CatchUp } from './catch-up.ts';
import { CompanyGates } from './company-gates.ts';
import { answerInWords, callInWords } from './company-room.ts';
import { awaitCompanysPart, leaveCompanysPart } from './companys-part.ts';
import { tellMembersOfNotes } from './notes-news.ts';
import { PlayedLink } from './played-link.test-support.ts';

/** Timers that run in real time elsewhere follow it, once a test has faked them. */
class CompanyClock extends ManualClock {
  override advance(ms: number): void {
    super.advance(ms);
    if (vi.isFakeTimers()) vi.advanceTimersByTime(ms);
  }
}

/** What lies outside the database is read in real time. */
async function allRead(): Promise<void> {
  for (let quiet = 0; quiet < 5; quiet++) {
    await new Promise(setImmediate);
    if (process.getActiveResourcesInfo().some((kind) => kind.startsWith('FSReq'))) quiet = -1;
  }
}

/** In the app it is up to a minute. */
const silentMs = 2 * secondMs;

interface Said {
  from: PlayedPc;
  to: PlayedPc;
  method: string;
  /** Parameters, or an answer. */
  what: unknown;
}

/** A company whose PCs all run in this process: two of the owner's, Ann's and Bob's. */
export class CompanyOfMembers {
  readonly clock = new CompanyClock();
  readonly timers = new ManualTimers(this.clock);
  readonly pcs: PlayedPc[] = [];
  /** Hears all that leaves a PC, in the moment in which it does. */
  onSaid: (said: Said) => void = () => {};

  static async start() {
    const company = new CompanyOfMembers();
    const home = await company.#add('home');
    const ann = home.services.people.save({ name: 'Ann' }).id;
    const bob = home.services.people.save({ name: 'Bob' }).id;
    const office = await company.join(home, 'office');
    const anns = await company.join(home, 'anns', ann);
    const bobs = await company.join(home, 'bobs', bob);
    return { company, home, office, anns, bobs, ann, bob };
  }

  /** Links all that may be linked, and lets everything that follows happen. */
  async meet(...pcs: PlayedPc[]): Promise<void> {
    const all = pcs.length > 0 ? pcs : this.pcs;
    const pairs = all.flatMap((a) => all.flatMap((b) => (a !== b && a.reach(b) ? [[a, b] as const] : [])));
    // What lies outside the database is read in real time.
    while (pairs.some(([a, b]) => a.isLinkingUp(b))) {
      await allRead();
      await this.timers.pass(10);
    }
    await this.settle();
  }

  async settle(ms = 1500): Promise<void> {
    for (let at = 0; at < ms; at += 100) {
      await allRead();
      await this.timers.pass(100);
    }
  }

  /** Its runtime is gone, and starts anew with what its data folder holds. */
  restart(pc: PlayedPc, services: Services): PlayedPc {
    const next = new PlayedPc(pc.name, services, this);
    this.pcs[this.pcs.indexOf(pc)] = next;
    return next;
  }

  /** What is in the PC's data file now, in a folder of its own. */
  backUp({ services }: PlayedPc): string {
    const data = tempFolder();
    writeFileSync(databaseFile({ data }), services.db.raw.serialize());
    return data;
  }

  /** The company is put back there, on the person's other PCs too if it is the `whole` one. Its next start finds that. */
  async putBack(pc: PlayedPc, backup: string, whole = true): Promise<PlayedPc> {
    const { paths, outside } = pc.services;
    const close = (services: Services) => runShutdownSteps(shutdownSteps({ ...services }), memoryLog());
    const [copy, now, log] = [tempFolder(), this.clock.now(), memoryLog()];
    const [file, next] = [databaseFile(paths), databaseFile({ data: copy })];
    pc.kill();
    await close(pc.services);
    copyFileSync(databaseFile({ data: backup }), next);
    fitDatabase(next, file, { gap: { from: now, to: now }, isOfThisPc: true, log });
    fitToOtherPcs(copy, file, { now, log, whole });
    if (log.problems().length > 0) throw new Error(JSON.stringify(log.entries));
    for (const end of ['-wal', '-shm']) rmSync(file + end, { force: true });
    copyFileSync(next, file);
    const services = await servicesIn(paths.data, outside, { now: () => this.clock.now() });
    onTestFinished(() => close(services));
    const back = this.restart(pc, services);
    back.loseAll();
    return back;
  }

  /** A member's PC has no more to do with the company: its person leaves by themselves, or `at` removes them. */
  async part(pc: PlayedPc, at: PlayedPc, personId: string, isRemoved: boolean): Promise<void> {
    const { devices, people } = at.services;
    const endLeft = isRemoved ? () => void people.revoke(personId) : afterLeaving(at.services, pc.id, false, at.timers);
    devices.revoke(pc.id);
    endLeft();
    for (const other of this.pcs) if (other !== pc) pc.cut(other);
    await pc.services.workStop.remove();
    leaveCompanysPart(pc.services);
  }

  /** The PC of somebody who had parted joins again in place, as a new device of the same person. */
  async takeBack(pc: PlayedPc, at: PlayedPc, personId: string): Promise<PlayedPc> {
    const { services } = pc;
    const now = this.clock.now();
    const { id, publicKey = '', fingerprint = '' } = testDevice(`${pc.name}-${now}`);
    const { numbers, people, pcs } = at.services;
    people.takeBack(personId);
    const row = { ...testDevice(`${pc.name}-${now}`), personId, user: numbers.userOf(personId)?.n, pairedAt: now };
    pcs.store.upsert({ ...row, self: false });
    people.joinedWith(personId, { id, name: pc.name });
    pcs.emit(id);
    const entry = numbers.deviceByRef(id);
    if (!entry) throw new Error(`${pc.name} got no number.`);
    const { users, devices } = numbers.lists();
    await services.numbers.follow({
      users: users.filter(({ kind }) => kind === 'human'),
      devices: devices.filter((device) => device.ref !== id),
    });
    // Whoever is made a CEO in the moment in which a PC joins would have joined it as one.
    this.clock.advance(1);
    const former = services.numbers.self()?.user ?? 0;
    pc.kill();
    services.db.tx(() => {
      replaceSelf(services.db, { id, publicKey, fingerprint }, entry, now);
      awaitCompanysPart(services.db, former, now);
      services.workStop.forgetRemoval();
    });
    // As the next start finds it.
    Object.assign(services, { workStop: new WorkStopSwitch(services) });
    for (const { ref, n } of services.numbers.devices({ withRemoved: true })) {
      services.pcs.emit(ref);
      services.bus.emit('numbers.changed', { list: 'devices', n });
    }
    settleDeviceRelations(services);
    return this.restart(pc, services);
  }

  async #add(name: string): Promise<PlayedPc> {
    const pc = new PlayedPc(name, await testServices(), this);
    this.pcs.push(pc);
    this.clock.advance(1000);
    return pc;
  }

  /** One more PC, of the owner or of that colleague. */
  async join(home: PlayedPc, name: string, personId?: string): Promise<PlayedPc> {
    const pc = await this.#add(name);
    const { numbers } = home.services;
    home.know(pc, { personId, user: personId ? numbers.userOf(personId)?.n : 1 });
    const entry = numbers.deviceByRef(pc.id);
    if (!entry) throw new Error(`${name} got no number.`);
    pc.know(home, { joinedAs: personId ? 'employee' : undefined });
    await pc.services.numbers.join(numbers.lists(), { user: entry.user, device: entry.n });
    // It was written here by hand, as if this PC had let the other one in.
    pc.services.numbers.setAddedBy([numbers.self()?.device ?? 0], undefined);
    settleDeviceRelations(pc.services);
    for (const { id } of pc.services.pcs.store.list()) pc.services.pcs.emit(id);
    pc.start();
    return pc;
  }
}

/** Those of one PC, which end with it. */
class OwnTimers implements Timers {
  readonly #set = new Set<unknown>();
  #isOver = false;
  /** While their PC sleeps: what is due when it wakes. */
  #due?: (() => void)[];

  constructor(private readonly timers: Timers) {}

  set(callback: () => void, ms: number): unknown {
    if (this.#isOver) return undefined;
    const timer = this.timers.set(() => {
      this.#set.delete(timer);
      if (!this.#due) return callback();
      const late = () => this.#set.delete(late) && callback();
      this.#set.add(late);
      this.#due.push(late);
    }, ms);
    this.#set.add(timer);
    return timer;
  }

  clear(timer: unknown): void {
    this.#set.delete(timer);
    this.timers.clear(timer);
  }

  sleep(): void {
    this.#due ??= [];
  }

  /** At once, or when its PC wakes. */
  whenAwake(callback: () => void): void {
    if (this.#due) this.#due.push(callback);
    else callback();
  }

  wake(): void {
    const due = this.#due?.splice(0) ?? [];
    this.#due = undefined;
    for (const late of due) late();
  }

  end(): void {
    this.#isOver = true;
    for (const timer of this.#set) this.clear(timer);
  }
}

export class PlayedPc {
  readonly timers: OwnTimers;
  /** It was killed: what still runs of it reaches nobody. */
  isOver = false;
  readonly offline = new Set<string>();
  gates!: CompanyGates;
  #methods: Record<string, PeerHandler> = {};
  readonly #others: Record<string, PeerHandler> = {};
  readonly #links = new Map<PlayedPc, PlayedLink>();
  readonly id: string;

  constructor(
    readonly name: string,
    readonly services: Services,
    private readonly company: CompanyOfMembers,
  ) {
    this.id = services.pcs.self()?.id ?? '';
    this.timers = new OwnTimers(company.timers);
    // The one that stamps the marks of the data file too.
    services.clock.now = () => company.clock.now();
    Object.assign(services.devices, {
      isOnline: (id: string) => !this.offline.has(id),
      call: (...call: Parameters<PlayedPc['call']>) => this.call(...call),
      register: (name: string, method: PeerHandler) => Object.assign(this.#others, { [name]: method }),
    });
    registerMembersPeer(services, {
      call: (...[method, params, scope]) => callMethod(services, method, params, scope),
    });
    tellMembersOfNotes(services);
    this.start();
  }

  know(other: PlayedPc, relation: { personId?: string; joinedAs?: 'employee'; user?: number }): void {
    const self = other.services.pcs.self();
    if (!self) throw new Error(`${other.name} has no row.`);
    const { n: _, user: __, ...row } = self;
    this.services.pcs.store.upsert({ ...row, self: false, pairedAt: this.company.clock.now(), ...relation });
    this.services.pcs.emit(self.id);
  }

  start(): void {
    const { services } = this;
    const { sync } = services;
    sync.records = new SyncRecords(services, syncKinds(services));
    this.gates = new CompanyGates(services);
    sync.gates = this.gates;
    sync.links = new SyncLinks(services, this.timers);
    sync.links.join({ told: () => removeLeftThreads(services) });
    this.#methods = syncMethods(services);
    new CatchUp(services, this.gates, this.timers).attach();
    sync.records.attach();
    sync.links.attach();
  }

  /** Brings the link up where both know each other. */
  reach(other: PlayedPc): boolean {
    if ([this, other].some(({ isOver, services }) => isOver || services.workStop.isRemoved)) return false;
    this.offline.delete(other.id);
    other.offline.delete(this.id);
    this.#linkTo(other).breaksIn = undefined;
    const isKnown = this.services.sync.records.peer(other.id) !== undefined;
    if (isKnown) this.services.sync.links.online(other.id);
    this.services.sync.links.tellPresence(other.id, true);
    return isKnown;
  }

  isLinkingUp({ id }: PlayedPc): boolean {
    const { links } = this.services.sync;
    return links.linked(id) && !links.steady(id);
  }

  cut(other: PlayedPc): void {
    const link = this.#links.get(other);
    link?.silence();
    for (const [pc, gone] of [
      [this, other],
      [other, this],
    ] as const) {
      pc.offline.add(gone.id);
      pc.#links.delete(gone);
      pc.timers.whenAwake(() => {
        link?.endAt(pc.id);
        pc.services.sync.links.offline(gone.id);
        pc.services.sync.links.tellPresence(gone.id, false);
      });
    }
  }

  /** After so many more messages between them. */
  cutAfter(messages: number, other: PlayedPc): void {
    this.#linkTo(other).breaksIn = { messages, broken: () => this.cut(other) };
  }

  /** Its lid is closed. The others wait for its answers until its links have been silent for too long. */
  sleep(): void {
    this.timers.sleep();
    for (const other of this.company.pcs) {
      if (other === this || this.offline.has(other.id)) continue;
      const link = this.#linkTo(other);
      link.silence();
      other.timers.set(() => link === this.#links.get(other) && this.cut(other), silentMs);
    }
  }

  wake(): void {
    this.loseAll();
    this.timers.wake();
  }

  kill(): void {
    this.isOver = true;
    this.timers.end();
    this.loseAll();
  }

  loseAll(): void {
    for (const pc of this.company.pcs) if (pc !== this) this.cut(pc);
  }

  async call(id: string, method: string, params: unknown, options?: PeerCallOptions): Promise<unknown> {
    const to = this.company.pcs.find((pc) => pc.id === id);
    if (!to || to.isOver || this.isOver || this.offline.has(id))
      throw new OstrelError('unavailable', 'The linked device is offline.');
    // No PC hears one that it does not know, or no longer.
    const known = to.services.pcs.store.get(this.id);
    if (!known || known.revokedAt !== undefined) throw new OstrelError('unavailable', 'The link was refused.');
    this.company.onSaid({ from: this, to, method, what: params });
    const ask = async (said: unknown) => this.#linkTo(to).call(this.id, method, said, options);
    const answer = await callInWords(this.services.pcs, id, method, params, ask);
    this.company.onSaid({ from: to, to: this, method, what: answer });
    return answer;
  }

  #linkTo(to: PlayedPc): PlayedLink {
    const link = this.#links.get(to) ?? new PlayedLink(this, to);
    this.#links.set(to, link);
    to.#links.set(this, link);
    return link;
  }

  handlerOf(method: string, caller: string): PeerHandler | undefined {
    const handler = this.#methods[method] ?? this.#others[method];
    return handler && answerInWords(this.services.pcs, caller, method, handler);
  }
}
