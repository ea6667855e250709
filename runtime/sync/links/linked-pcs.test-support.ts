import { OstrelError } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Device } from '../../../common/records/device.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';
import type { Services } from '../../services.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { CompanySync } from '../company-sync.ts';
import type { OutsideKind, RecordKind, SyncKind } from '../kinds/sync-kind.ts';
import { markChanges } from '../records/mark-shared-changes.ts';
import { SyncRecords } from '../records/sync-records.ts';
import { syncMethods } from './peer-methods.ts';
import { SyncLinks } from './sync-links.ts';

interface MadeCall {
  from: string;
  to: string;
  method: string;
  params: JsonObject;
}

/** The PCs of one person, all in this process. */
export class LinkedPcs {
  readonly clock = new ManualClock();
  readonly timers = new ManualTimers(this.clock);
  readonly calls: MadeCall[] = [];
  readonly pcs = new Map<string, LinkedPc>();
  /** Throws for a call that never arrives. */
  onCall: (call: MadeCall) => unknown = () => {};
  /** Throws when the call had its effect, and its answer is lost. */
  onAnswer: (call: MadeCall) => unknown = () => {};

  add(name: string): LinkedPc {
    const pc = new LinkedPc(name, this);
    this.pcs.set(name, pc);
    return pc;
  }

  /** The next PC, as pairing leaves it. With numbers of its own, the two have yet to agree. */
  async join(home: LinkedPc, name: string, { ownNumbers = false } = {}): Promise<LinkedPc> {
    const pc = this.add(name);
    for (const known of this.pcs.values()) {
      if (known === pc) continue;
      known.know(pc);
      pc.offline.add(known.name);
      known.offline.add(name);
    }
    const device = home.services.numbers.deviceByRef(name)?.n ?? 0;
    if (ownNumbers) for (const known of this.pcs.values()) if (known !== pc) pc.know(known);
    if (!ownNumbers) await pc.services.numbers.join(home.services.numbers.lists(), { user: 1, device });
    pc.attach();
    return pc;
  }

  /** Lets time pass until nothing is on its way. */
  async settle(ms = 2000): Promise<void> {
    for (let at = 0; at < ms; at += 100) {
      for (let round = 0; round < 5; round++) await new Promise(setImmediate);
      await this.timers.pass(100);
    }
  }

  async call(from: string, to: string, method: string, params: unknown): Promise<unknown> {
    const call = { from, to, method, params: structuredClone(params) as JsonObject };
    this.calls.push(call);
    await this.onCall(call);
    const answer = structuredClone(await this.pcs.get(to)?.methods[method]?.(call.params, from));
    await this.onAnswer(call);
    return answer;
  }

  /** They come into each other's reach. */
  meet(one: LinkedPc, other: LinkedPc): void {
    for (const [pc, { name }] of [[one, other] as const, [other, one] as const])
      if (one !== other && pc.offline.delete(name)) pc.links.online(name);
  }

  part(one: LinkedPc, other: LinkedPc): void {
    for (const [pc, { name }] of [[one, other] as const, [other, one] as const]) {
      if (one === other) continue;
      pc.offline.add(name);
      pc.links.offline(name);
    }
  }

  /** The keys of the records that one PC sent to the other. */
  sent(from: string, to: string): unknown[] {
    return this.calls
      .filter((call) => call.from === from && call.to === to && call.method === 'sync.units')
      .flatMap(({ params }) => (params.units as { id: string }[]).map(({ id }) => id));
  }
}

export class LinkedPc {
  readonly services: Services;
  /** What lies outside the database. A value of "locked" cannot be read. */
  readonly files = new Map<string, string>();
  methods: Record<string, (params: unknown, caller: string) => Promise<unknown>> = {};
  readonly offline = new Set<string>();
  /** The kind that an older version of the app does not know. */
  lacks = '';
  version = '2.0.0';
  /** What the person was told. */
  readonly notices: string[] = [];
  /** A user more, with the next number here. */
  readonly hire: (name: string) => void;
  #detach: (() => void)[] = [];

  constructor(
    readonly name: string,
    private readonly world: LinkedPcs,
  ) {
    const { db, log, devices, numbers, hire } = numberedPc(name, world.clock.now());
    this.hire = (agent) => void hire(agent, world.clock.now());
    const { clock } = world;
    markChanges(db, () => clock.now());
    const sync = new CompanySync();
    const pcs = { store: devices, self: () => devices.self(), linked: () => [], emit: () => {} };
    const mesh = {
      hooks: {},
      linked: () => {},
      isOnline: (id: string) => !this.offline.has(id),
      call: (to: string, method: string, params: unknown) => {
        if (this.offline.has(to)) throw new OstrelError('unavailable', 'The linked device is offline.');
        return world.call(name, to, method, params);
      },
    };
    const notifications = { notify: (_: unknown, { body }: { body: string }) => this.notices.push(body) };
    const kept = { db, log, kv: new KvStore(db) };
    const parts = { ...kept, numbers, clock, pcs, sync, bus: new EventBus(), devices: mesh, notifications };
    this.services = parts as unknown as Services;
    this.#start();
  }

  /** Only what the data file holds is still known. */
  restart(): void {
    const isAttached = this.#detach.length > 0;
    this.links.stop();
    this.detach();
    this.#start();
    if (isAttached) this.attach();
    for (const other of this.world.pcs.values()) {
      if (other === this || this.offline.has(other.name)) continue;
      this.world.part(this, other);
      this.world.meet(this, other);
    }
  }

  #start(): void {
    const { sync } = this.services;
    const kinds: SyncKind[] = [spaces(this.services), this.#filesKind()];
    const known = kinds.filter(({ name }) => name !== this.lacks);
    sync.records = new SyncRecords(this.services, known, this.lacks ? '1.0.0' : this.version);
    sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent() {} };
    sync.links = new SyncLinks(this.services, this.world.timers);
    this.methods = syncMethods(this.services);
  }

  get links(): SyncLinks {
    return this.services.sync.links;
  }

  know(other: LinkedPc, relation: Partial<Device> = {}): void {
    const pairedAt = this.services.clock.now();
    this.services.pcs.store.upsert(testDevice(other.name, { user: 1, pairedAt, ...relation }));
  }

  /** A member with a PC, known here alone. Gives the member's number. */
  addMember(id: string, pc: string): number {
    const { db, pcs, clock } = this.services;
    insertRows(db, 'people', { id, name: id, status: 'active', created_at: 1 });
    const user = ensureUserNumber(db, id, 'human', 1) ?? 0;
    pcs.store.upsert(testDevice(pc, { user, personId: id, pairedAt: clock.now() }));
    return user;
  }

  attach(): void {
    const { records, links } = this.services.sync;
    this.#detach = [records.attach(), links.attach()];
  }

  detach(): void {
    for (const stop of this.#detach.splice(0).reverse()) stop();
  }

  write(id: string, name = id): void {
    const { db } = this.services;
    if (db.run('UPDATE spaces SET name = ? WHERE id = ?', [name, id]).changes === 0)
      insertRows(db, 'spaces', { id, name });
  }

  remove(id: string): void {
    this.services.db.run('DELETE FROM spaces WHERE id = ?', [id]);
  }

  writeFile(key: string, text: string): void {
    this.files.set(key, text);
    this.services.sync.records.changed('file', key);
  }

  /** Who has which number, users and devices. */
  get numbers(): Record<string, number> {
    const { users, devices } = this.services.numbers.lists();
    const agents = users.filter(({ kind }) => kind === 'ai');
    return Object.fromEntries([...agents, ...devices].map(({ name, n }) => [name, n]));
  }

  get spaces(): Record<string, string> {
    const rows = this.services.db.all<{ id: string; name: string }>('SELECT id, name FROM spaces ORDER BY id');
    return Object.fromEntries(rows.map(({ id, name }) => [id, name]));
  }

  #filesKind(): OutsideKind {
    const { files } = this;
    return {
      name: 'file',
      isOutside: true,
      together: true,
      keys: async () => [...files.keys()],
      has: async (key) => files.has(key),
      async read(key) {
        const text = files.get(key);
        if (text === 'locked') throw new Error('The keychain is locked.');
        return text === undefined ? undefined : { text };
      },
      async write(key, { text }) {
        files.set(key, String(text));
        return undefined;
      },
      async drop(key) {
        files.delete(key);
      },
      emit() {},
    };
  }
}

function spaces({ db }: Pick<Services, 'db'>): RecordKind {
  const read = (key: string) => db.get<JsonObject>('SELECT id, name FROM spaces WHERE id = ?', [key]);
  return {
    name: 'spaces',
    keys: () => db.all('SELECT id FROM spaces ORDER BY rowid').map(({ id }) => String(id)),
    read,
    has: (key) => read(key) !== undefined,
    write(key, { name }) {
      if (String(name).includes('refused')) throw new Error('It does not fit in here.');
      if (read(key)) db.run('UPDATE spaces SET name = ? WHERE id = ?', [String(name), key]);
      else insertRows(db, 'spaces', { id: key, name: String(name) });
      return undefined;
    },
    drop: (key) => void db.run('DELETE FROM spaces WHERE id = ?', [key]),
    emit() {},
  };
}
