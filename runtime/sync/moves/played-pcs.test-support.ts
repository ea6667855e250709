import type { Agent } from '../../../common/records/agent.ts';
import { agentFromRow } from '../../../common/records/agent.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { type MemoryLog, memoryLog } from '../../../tests/support/memory-log.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { CompanyPcs } from '../../devices/company-pcs.ts';
import type { Services } from '../../services.ts';
import { Database } from '../../storage/database.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { rearmSchedules } from '../../tasks/schedules/rearm-schedules.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';
import { Scheduler } from '../../tasks/schedules/scheduler.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { WakeQueue } from '../../tasks/wakes/wake-queue.ts';
import { AgentMoves } from './agent-moves.ts';

export const agentId = 'ag_ada00001';

const tokens = /\b[wr]\d+\b/g;

interface Row {
  at: number;
  by: number;
  /** The number of the PC where the agent works. */
  on: number;
}

interface Letter {
  link: number;
  go(): void;
}

/** Three PCs in one process, their links, and whatever is under way between them. */
export class PlayedCompany {
  time = Date.UTC(2026, 2, 2, 9);
  readonly pcs: PlayedPc[];
  readonly done = new Map<string, number>();
  readonly faults = new Set<string>();
  /** The reminders that two PCs let fire while they could not see each other. */
  readonly firedApart = new Set<string>();
  /** What another PC was sent and never confirmed, which may have been done there. */
  readonly takenBack = new Set<string>();
  readonly story: string[] = [];
  readonly letters: Letter[] = [];
  /** Over which the PCs have told each other what they had. A link that comes up too slowly is not waited for. */
  readonly steadyLinks = new Set<number>();
  readonly #links = new Map<string, number>();
  /** By link: what ends its calls. */
  readonly #calls = new Map<number, ((error: Error) => void)[]>();
  #linkCount = 0;

  constructor(offsets: readonly number[]) {
    this.pcs = offsets.map((offset, index) => new PlayedPc(this, index + 1, offset));
    for (const pc of this.pcs) pc.start();
  }

  linkOf(a: PlayedPc, b: PlayedPc): number | undefined {
    return this.#links.get([a.n, b.n].sort().join());
  }

  link(a: PlayedPc, b: PlayedPc): void {
    if (a === b || this.linkOf(a, b) !== undefined) return;
    this.#links.set([a.n, b.n].sort().join(), ++this.#linkCount);
    a.came(b);
    b.came(a);
  }

  cut(a: PlayedPc, b: PlayedPc): void {
    const link = this.linkOf(a, b);
    if (link === undefined) return;
    this.#links.delete([a.n, b.n].sort().join());
    for (const letter of this.letters.filter((waiting) => waiting.link === link))
      this.letters.splice(this.letters.indexOf(letter), 1);
    for (const lost of this.#calls.get(link) ?? []) lost(new Error('The link broke.'));
    this.#calls.delete(link);
    a.went(b);
    b.went(a);
  }

  /** The call and its answer travel each by itself, and either may be lost. */
  call<T>(from: PlayedPc, to: PlayedPc, run: () => T | Promise<T>): Promise<T> {
    const link = this.linkOf(from, to);
    return new Promise<T>((resolve, reject) => {
      const send = (go: () => void) => {
        if (link === undefined || this.linkOf(from, to) !== link) reject(new Error('Not linked.'));
        else this.letters.push({ link, go });
      };
      if (link !== undefined) this.#calls.set(link, [...(this.#calls.get(link) ?? []), reject]);
      send(async () => {
        try {
          const answer = await run();
          send(() => resolve(answer));
        } catch (error) {
          send(() => reject(error));
        }
      });
    });
  }

  fault(line: string): void {
    this.faults.add(line);
    this.log(`!! ${line}`);
  }

  log(line: string): void {
    this.story.push(line);
  }
}

interface PlayedTurn {
  wakes: Wake[];
  steps: number;
  left?: () => void;
}

export class PlayedPc {
  db = databaseAt();
  readonly id: string;
  services!: Services;
  moves!: AgentMoves;
  turn?: PlayedTurn;
  isOn = false;
  isAsleep = false;
  /** It has just woken, and the others could still say that they took the agent over. */
  #isListening = false;
  timers = new ManualTimers(new ManualClock());
  log: MemoryLog = memoryLog();
  handlers = new Map<string, (params: unknown, caller: string) => unknown>();
  /** By PC: resolves once it has told all that it had when they met. */
  readonly #heard = new Map<string, Promise<void>>();
  #stop = () => {};

  constructor(
    readonly company: PlayedCompany,
    readonly n: number,
    readonly offset: number,
  ) {
    this.id = `pc${n}`;
  }

  now(): number {
    return this.company.time + this.offset;
  }

  /** Only what the data file holds is still known. */
  start(): void {
    if (this.isOn) return;
    this.isOn = true;
    this.isAsleep = false;
    this.#isListening = false;
    this.turn = undefined;
    this.timers = new ManualTimers(new ManualClock());
    const { db, company } = this;
    const clock = { now: () => this.now() };
    const [bus, kv, log] = [new EventBus((error) => company.faults.add(String(error))), new KvStore(db), this.log];
    const services = { db, kv, bus, clock, log } as unknown as Services;
    this.services = services;
    const agents = {
      get: () => this.agent(),
      list: () => [this.agent()],
      update: (_: string, change: Partial<Agent>) => this.moveTo(change.deviceId ?? this.id),
    };
    const host = { onPower: () => () => {} };
    Object.assign(services, { agents, host });
    services.pcs = new CompanyPcs(services);
    for (const pc of company.pcs) this.know(pc);
    const handlers = new Map<string, (params: unknown, caller: string) => unknown>();
    // What was killed may still run here, but reaches nobody.
    const isAlive = () => this.isOn && this.services === services;
    const linked = (id: string) => (isAlive() ? reachable(id) : undefined);
    const reachable = (id: string) => company.pcs.find((pc) => pc.id === id && company.linkOf(this, pc) !== undefined);
    const call = (id: string, method: string, params: unknown) => {
      const to = linked(id);
      if (!to) return Promise.reject(new Error('Not linked.'));
      return company.call(this, to, () => to.handlers.get(method)?.(structuredClone(params), this.id));
    };
    this.handlers = handlers;
    const ledger = { leaveRoom() {}, fetchFor: async () => {} };
    const links = {
      join: () => () => {},
      heard: async (id: string) => this.#heard.get(id),
      flush: () => Promise.allSettled(company.pcs.filter((pc) => linked(pc.id)).map((pc) => this.tell(pc))),
      after: async (id: string, method: string, params: unknown) => {
        const to = linked(id);
        return (
          to !== undefined &&
          this.tell(to)
            .then(() => call(id, method, params))
            .then(
              () => true,
              () => false,
            )
        );
      },
    };
    const records = {
      toDisk() {},
      self: () => ({ device: this.n }),
      stamps: { areIncomplete: false },
      units: { get: () => ({ v: `1.${this.row().by}.${this.row().at}` }) },
    };
    Object.assign(services, {
      devices: {
        isOnline: (id: string) => linked(id) !== undefined,
        isOutdated: () => false,
        call,
        register: (name: string, handler: never) => handlers.set(name, handler),
      },
      delivery: { recover() {} },
      workStop: { holds: () => false },
      splits: { leave() {} },
      security: { letGo: () => [], takeUp() {} },
      settings: { get: () => ({ profile: { timezone: 'UTC' } }) },
      turns: { mainTurn: () => undefined, leave: () => this.leave(), activity: () => (this.turn ? [{ agentId }] : []) },
      dispatcher: { takeUp: () => this.look(), takeUpAll: () => this.look() },
      sync: { records, links, ledger, pieceServers: new Map() },
    });
    services.wakes = new WakeQueue(db, clock);
    services.scheduler = new Scheduler(services, { timers: new ManualTimers(new ManualClock()) });
    services.sync.moves = this.moves = new AgentMoves(services, this.timers, () => true);
    services.wakes.reconcile();
    const stops = [this.moves.start(), services.scheduler.onDueWakes(() => this.look())];
    this.fireReminders(() => services.scheduler.start());
    this.#stop = () => {
      for (const stop of stops) stop();
    };
  }

  /** What still runs goes on with a copy that nobody sees. */
  kill(): void {
    if (!this.isOn) return;
    for (const pc of this.company.pcs) this.company.cut(this, pc);
    this.isOn = false;
    this.#stop();
    const file = this.db.raw.serialize();
    this.db = new Database(file as unknown as string);
  }

  get isAwake(): boolean {
    return this.isOn && !this.isAsleep;
  }

  fallAsleep(): void {
    for (const pc of this.company.pcs) this.company.cut(this, pc);
    this.isAsleep = true;
  }

  wakeUp(): void {
    if (!this.isAsleep) return;
    this.isAsleep = false;
    this.#isListening = true;
    this.moves.woke();
    void this.moves.wasTakenOver(agentId, new AbortController().signal).then(() => (this.#isListening = false));
  }

  /** Time passes for its timers. */
  async pass(ms: number): Promise<void> {
    if (!this.isAwake) return;
    /** To another PC it may go at once. */
    const sent = () =>
      this.services.kv.list('wakes.sent').flatMap(({ key, value }) => {
        const [pcId] = key.split('/');
        return (JSON.stringify(value).match(tokens) ?? []).map((token) => ({ token, at: `${pcId} ${token}` }));
      });
    const before = sent();
    await this.timers.pass(ms);
    const after = new Set(sent().map(({ at }) => at));
    for (const { token, at } of before) if (!after.has(at)) this.company.takenBack.add(token);
  }

  know(pc: PlayedPc): void {
    const status = this.company.linkOf(this, pc) === undefined ? 'offline' : 'online';
    this.services.pcs.store.upsert(testDevice(pc.id, { self: pc === this, status, n: pc.n, pairedAt: 1 }));
  }

  row(): Row {
    return new KvStore(this.db).get<Row>('test', 'row') ?? { at: 0, by: 1, on: 1 };
  }

  agent(): Agent {
    const { on } = this.row();
    return { ...agentFromRow({ id: agentId, name: 'Ada' }), deviceId: on === this.n ? undefined : `pc${on}` };
  }

  moveTo(pcId: string): Agent {
    const at = Math.max(this.now(), this.row().at + 1);
    this.#setRow({ at, by: this.n, on: Number(pcId.slice(2)) });
    return this.agent();
  }

  #setRow(row: Row, from?: PlayedPc): void {
    new KvStore(this.db).set('test', 'row', row, 0);
    this.services.bus.emit('agent.upserted', this.agent());
    this.tellAll(from);
  }

  tellAll(except?: PlayedPc): void {
    for (const pc of this.company.pcs)
      if (pc !== except && this.company.linkOf(this, pc)) void this.tell(pc).catch(() => {});
  }

  /** Brings the other PC up to date about the agent and its reminders. */
  tell(pc: PlayedPc): Promise<void> {
    const row = this.row();
    const schedules = this.schedules()
      .list()
      .map(({ nextAt: _, ...schedule }) => schedule);
    return this.company.call(this, pc, () => {
      for (const schedule of schedules) {
        const here = pc.schedules().get(schedule.id);
        if (!here) pc.schedules().insert(schedule);
        else if (!schedule.active) pc.schedules().deactivate(schedule.id);
      }
      const own = pc.row();
      if (row.at > own.at || (row.at === own.at && row.by > own.by)) pc.#setRow(row, this);
      rearmSchedules(pc.services, agentId);
    });
  }

  /** Time to look what is due, at a start too. */
  fireReminders(fire = () => this.services.scheduler.tick('timer')): void {
    const { company } = this;
    const fired = (pc: PlayedPc, id: string) => pc.schedules().recentRuns(id).onThisPc.length > 0;
    const before = this.schedules()
      .list()
      .filter(({ id }) => !fired(this, id));
    fire();
    this.tellAll();
    for (const { id, title } of before.filter((schedule) => fired(this, schedule.id))) {
      const others = company.pcs.filter((pc) => pc !== this && fired(pc, id));
      if (others.some((pc) => company.linkOf(this, pc) === undefined)) company.firedApart.add(title);
      company.log(`${this.id} lets ${title} fire`);
    }
  }

  schedules(): ScheduleStore {
    return new ScheduleStore(this.db);
  }

  came(pc: PlayedPc): void {
    this.know(pc);
    this.services.pcs.emit(pc.id);
    const [given, got] = [this.tell(pc), this.company.call(this, pc, () => pc.tell(this))];
    const link = this.company.linkOf(this, pc) ?? 0;
    // Either may be the slower one.
    this.#heard.set(
      pc.id,
      got.catch(() => {}),
    );
    void Promise.all([given, got])
      .then(() => this.company.steadyLinks.add(link))
      .catch(() => {});
    void given.then(() => this.moves.steady(pc.id)).catch(() => {});
  }

  went(pc: PlayedPc): void {
    this.services.pcs.store.seen(pc.id, 'offline', this.now());
    this.services.pcs.emit(pc.id);
  }

  /** As the dispatcher does. */
  look(): void {
    const { services, company } = this;
    if (!this.isAwake || this.turn || services.pcs.agentElsewhere(agentId) || this.moves.holdsTurns(agentId)) return;
    const wakes = services.wakes.claim(agentId);
    if (wakes.length === 0) return;
    this.turn = { wakes, steps: 4 };
    company.log(`${this.id} begins a turn for ${tokensOf(wakes)}`);
    const isLinked = (pc: PlayedPc) => company.steadyLinks.has(company.linkOf(this, pc) ?? 0);
    const other = company.pcs.find((pc) => pc !== this && pc.turn && isLinked(pc));
    if (other) company.fault(`${this.id} and ${other.id} both work for the agent`);
  }

  step(): void {
    const { turn, services, company } = this;
    if (!turn || !this.isAwake || (this.#isListening && !turn.left)) return;
    const ids = turn.wakes.map(({ id }) => id);
    if (turn.left) {
      this.turn = undefined;
      company.log(`${this.id} stops its turn`);
      services.wakes.release(ids, 'moved');
      turn.left();
    } else if (--turn.steps === 0) {
      this.turn = undefined;
      services.wakes.done(ids);
      for (const token of tokensOf(turn.wakes)) company.done.set(token, (company.done.get(token) ?? 0) + 1);
      company.log(`${this.id} has done ${tokensOf(turn.wakes)}`);
      this.look();
    }
  }

  async leave(): Promise<boolean> {
    const { turn } = this;
    if (!turn) return false;
    await new Promise<void>((resolve) => {
      turn.left = resolve;
    });
    return true;
  }
}

function tokensOf(wakes: readonly Wake[]): string[] {
  return [...new Set(wakes.flatMap(({ note = '' }) => note.match(tokens) ?? []))];
}
