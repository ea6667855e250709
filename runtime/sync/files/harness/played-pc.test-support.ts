import type { JsonObject } from '../../../../common/json.ts';
import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { joinTexts } from '../../../../common/text/joined-texts.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import type { Database, SqlValue } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import { noteRestored } from '../../../storage/sync-units/restored.ts';
import { CompanySync } from '../../company-sync.ts';
import type { Arrival, HowWritten, NewRecord, OutsideKind } from '../../kinds/sync-kind.ts';
import { SyncRecords } from '../../records/sync-records.ts';
import type { SyncPeer } from '../../sync-peer.ts';
import type { FileVersion } from '../mirror/file-version.ts';
import type { MemoryDisk } from '../mirror/memory-disk.test-support.ts';
import { Mirror } from '../mirror/mirror.ts';
import { MirrorEntries } from '../mirror/mirror-entries.ts';
import { isRemoval, stateOf, Telling, takeState } from '../mirror/mirrored-states.ts';
import { type MirroredTree, NobodyHasIt } from '../mirror/mirrored-tree.ts';
import { takeNewFiles } from '../mirror/new-files.ts';
import type { PlayedMesh } from './played-mesh.test-support.ts';

export const root = '/home';
const tables = ['kv', 'sync_units', 'sync_seen'];

export type Saved = { rows: Record<string, JsonObject[]>; nodes: MemoryDisk['nodes'] };

interface Link {
  isAlive: boolean;
  isSteady: boolean;
  pending: Map<string, SyncUnit>;
  /** One call after the other. */
  calls: SerialQueue;
}

/** A PC with one mirrored folder. What is on its disks outlasts its runs, of which each ends without notice. */
export class PlayedPc {
  readonly links = new Map<PlayedPc, Link>();
  /** Paths whose change the system has told of. */
  readonly noticed = new Set<string>();
  offset = 0;
  /** It ends at the next file that it puts into its place, before it can write that down. */
  diesPlacing = false;
  /** What it had put into its place then. Deleted before the next start, it is as if it had never come. */
  readonly unnoted = new Set<string>();
  run!: PlayedRun;
  #counter = 0;

  constructor(
    readonly n: number,
    readonly mesh: PlayedMesh,
    readonly db: Database,
    readonly disk: MemoryDisk,
    readonly all: PlayedPc[],
    /** Two versions of a file become one text. */
    readonly joins = false,
  ) {
    for (const table of tables) db.run(`DELETE FROM ${table}`);
    disk.now = this.now;
    disk.placed = (text) => {
      if (!this.diesPlacing) return;
      this.unnoted.add(text);
      this.start();
    };
    this.start();
  }

  get peer(): SyncPeer {
    return { id: String(this.n), device: this.n, user: 1 };
  }

  now = () => this.mesh.time + this.offset;

  nextStamp = () => `1.${this.n}.${++this.#counter}`;

  get counter(): number {
    return this.#counter;
  }

  atLeast(stamp: string): void {
    this.#counter = Math.max(this.#counter, Number(stamp.split('.')[2]));
  }

  start(): void {
    this.diesPlacing = false;
    for (const other of [...this.links.keys()]) this.cut(other);
    if (this.run) {
      this.run.isOver = true;
      this.mesh.stop(this.run);
    }
    this.run = new PlayedRun(this);
  }

  cut(other: PlayedPc): void {
    for (const [a, b] of [
      [this, other],
      [other, this],
    ] as const) {
      const link = a.links.get(b);
      if (link) link.isAlive = false;
      a.links.delete(b);
    }
  }

  save(): Saved {
    const rows = tables.map((table) => [table, this.db.all(`SELECT * FROM ${table}`)] as const);
    return { rows: Object.fromEntries(rows), nodes: this.disk.copy() };
  }

  load({ rows, nodes }: Saved, withFiles: boolean): void {
    this.db.tx(() => {
      for (const table of tables) {
        this.db.run(`DELETE FROM ${table}`);
        for (const row of rows[table] ?? []) {
          const cells = Object.values(row) as SqlValue[];
          this.db.run(`INSERT INTO ${table} VALUES (${cells.map(() => '?')})`, cells);
        }
      }
    });
    if (withFiles) this.disk.nodes = new Map([...nodes].map(([key, node]) => [key, { ...node }]));
    noteRestored(this.db, 0);
    this.start();
  }
}

/** One life of the program. */
class PlayedRun {
  isOver = false;
  readonly log = memoryLog();
  readonly records: SyncRecords;
  readonly kind: PlayedKind;

  constructor(readonly pc: PlayedPc) {
    const device = (n: number) => ({ n, user: 1, name: `PC${n}`, ref: String(n), addedAt: n, kind: 'pc' });
    const numbers = {
      self: () => ({ user: 1, device: pc.n }),
      user: () => ({ n: 1, role: 'ceo', status: 'active' }),
      device,
      devices: () => pc.all.map(({ n }) => device(n)),
      next: pc.nextStamp,
      counter: () => pc.counter,
      atLeast: (stamp: string) => pc.atLeast(stamp),
    };
    const sync = new CompanySync();
    sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
    const db = this.#whileAlive(pc.db);
    const pcs = { self: () => ({ id: String(pc.n) }) };
    const services = { db, numbers, log: this.log, clock: { now: pc.now }, pcs, sync };
    this.kind = new PlayedKind(this, new KvStore(db));
    this.records = new SyncRecords(services as unknown as SyncRecords['services'], [this.kind]);
    this.records.onVersion = (unit, from) => {
      for (const [to, link] of pc.links) if (String(to.n) !== from?.id) link.pending.set(unit.key, unit);
    };
    for (const other of pc.all) this.records.agree(other.peer);
  }

  /** A step here that may end with the PC. */
  async pause(): Promise<void> {
    await this.pc.mesh.pause(this);
  }

  background(work: Promise<unknown>): void {
    work.catch((error) => this.log.info(String(error)));
  }

  async call<Result>(link: Link, work: () => Promise<Result>): Promise<Result> {
    const check = () => {
      if (!link.isAlive) throw new Error('link gone');
    };
    await this.pause();
    check();
    let answer: { result?: Result; error?: unknown } | undefined;
    work().then(
      (result) => (answer = { result }),
      (error) => (answer = { error }),
    );
    while (!answer) {
      await this.pause();
      check();
    }
    await this.pause();
    check();
    if ('error' in answer) throw answer.error;
    return answer.result as Result;
  }

  async linkUp(to: PlayedPc): Promise<void> {
    const old = this.pc.links.get(to);
    if (old) old.isAlive = false;
    const link: Link = { isAlive: true, isSteady: false, pending: new Map(), calls: new SerialQueue() };
    this.pc.links.set(to, link);
    const claim = this.records.vector();
    await this.records.stampOutside();
    const theirs = await this.call(link, async () => to.run.records.vector());
    const lacking = this.records.units.lacking('file', theirs);
    for (let at = 0; at < lacking.length; at += 2) await this.#post(to, link, lacking.slice(at, at + 2));
    await this.#post(to, link, [], claim);
    link.isSteady = true;
  }

  async flush(): Promise<void> {
    for (const [to, link] of [...this.pc.links]) {
      if (!link.isSteady) continue;
      const [units, claim] = [[...link.pending.values()], this.records.vector()];
      link.pending.clear();
      await this.#post(to, link, units, claim).catch(() => this.pc.cut(to));
    }
  }

  #post(to: PlayedPc, link: Link, units: SyncUnit[], seen?: VersionVector): Promise<void> {
    return link.calls.run(async () => {
      const wires: SyncUnitWire[] = [];
      for (const { kind, key } of units) {
        const unit = this.records.units.get(kind, key);
        const wire = unit && (await this.records.wireOf(unit));
        if (wire) wires.push(wire);
      }
      const params = JSON.parse(JSON.stringify({ units: wires, seen }));
      await this.call(link, () => to.run.records.apply(params, this.pc.peer));
    });
  }

  #whileAlive(db: Database): Database {
    return new Proxy(db, {
      get: (target, name) => {
        if (this.isOver) throw new Error('the PC is off');
        const member: unknown = Reflect.get(target, name);
        return typeof member === 'function' ? member.bind(target) : member;
      },
    });
  }
}

class PlayedKind implements OutsideKind {
  readonly isOutside = true;
  readonly name = 'file';
  readonly buries = true;
  readonly together = true;
  readonly compared = ({ sha, vv, run }: JsonObject) => ({ sha, vv, run: run === true });
  readonly removal = isRemoval;
  readonly mirror: Mirror;
  readonly #telling = new Telling(this, () => this.run.records);
  #parts = 0;

  constructor(
    private readonly run: PlayedRun,
    kv: KvStore,
  ) {
    const { pc } = run;
    pc.disk.reading = () => run.pause();
    const tree: MirroredTree = {
      disk: pc.disk,
      entries: new MirrorEntries(kv, 'sync.files'),
      starts: [''],
      maxBytes: 1000,
      mode: 0o644,
      carries: (path) => !path.endsWith('.tmp'),
      root: () => {
        if (run.isOver) throw new Error('the PC is off');
        return root;
      },
      joins: () => (pc.joins ? joinTexts : undefined),
      copyPath: (path, label, nth) => `${path} (${label}${nth > 1 ? ` ${nth}` : ''})`,
    };
    this.mirror = new Mirror(tree, {
      self: () => pc.n,
      id: (n) => `PC${n}`,
      now: pc.now,
      label: (n) => `PC${n}`,
      pull: (path, version, from) => this.#pull(path, version, from),
      report: (path) => this.#telling.tell(`data:${path}`, this.#state(path)),
      later: (paths) => {
        for (const path of paths) pc.noticed.add(path);
      },
      failed: (path, error) => run.log.info(`${path}: ${error}`),
    });
  }

  keys = async () => this.mirror.tree.entries.standing().map((path) => `data:${path}`);
  readNow = (key: string) => this.#state(pathOf(key));
  read = async (key: string) => this.readNow(key);
  has = async (key: string) => Boolean(this.#state(pathOf(key))?.sha);
  write = (key: string, state: JsonObject, arrival: Arrival): Promise<HowWritten> =>
    takeState(this.mirror, pathOf(key), state, arrival);
  writeNew = (records: readonly NewRecord[], stored: (keys: readonly string[]) => void): Promise<void> =>
    takeNewFiles(this.mirror, records, pathOf, stored);
  drop = async () => {};
  emit = () => {};

  refresh = () => this.#telling.whileRefreshing(() => this.mirror.look());

  #state(path: string): JsonObject | undefined {
    const version = this.mirror.tree.entries.version(path);
    return version && stateOf(version);
  }

  async #pull(path: string, { sha }: FileVersion, from?: string): Promise<string> {
    const { pc } = this.run;
    const others = pc.all.filter((other) => other !== pc);
    let refusals = 0;
    for (const holder of others.sort((a, b) => Number(String(b.n) === from) - Number(String(a.n) === from))) {
      const link = pc.links.get(holder) ?? holder.links.get(pc);
      if (!link?.isAlive) continue;
      const part = `/parts/${++this.#parts}`;
      let text = '';
      for (const half of [0, 1]) {
        await this.run.pause();
        if (!link.isAlive) break;
        const { files } = holder.run.kind.mirror;
        const whole = typeof files.at(path) === 'object' ? (holder.disk.read(files.full(path)) ?? '') : '';
        const middle = Math.ceil(whole.length / 2);
        text += half ? whole.slice(middle) : whole.slice(0, middle);
      }
      if (!link.isAlive) continue;
      pc.disk.write(part, text, 0);
      if ((await pc.disk.sha256(part)) === sha) return part;
      refusals++;
    }
    const message = `not pulled: ${path}`;
    throw refusals === others.length ? new NobodyHasIt(message) : new Error(message);
  }
}

function pathOf(key: string): string {
  return key.slice('data:'.length);
}
