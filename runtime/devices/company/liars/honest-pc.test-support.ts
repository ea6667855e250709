import { fromBase64Url, sha256Hex } from '../../../../machine/encodings.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import { testDevice } from '../../../../tests/support/numbered-pc.ts';
import { Numbers } from '../../../numbers/numbers.ts';
import { PeopleService } from '../../../org/people/people-service.ts';
import type { Services } from '../../../services.ts';
import { migrateSchema } from '../../../storage/data-file/migrate-schema.ts';
import { Database } from '../../../storage/database.ts';
import { EventBus } from '../../../storage/event-bus.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import { CompanySync } from '../../../sync/company-sync.ts';
import { nobody } from '../../../sync/harness/real-kinds.test-support.ts';
import { listKinds } from '../../../sync/kinds/lists/list-kinds.ts';
import { markListChanges } from '../../../sync/kinds/lists/mark-list-changes.ts';
import { tableKinds } from '../../../sync/kinds/tables/table-kinds.ts';
import { NumbersExchange } from '../../../sync/links/numbers-exchange.ts';
import { syncMethods } from '../../../sync/links/peer-methods.ts';
import { CompanyGates } from '../../../sync/members/company-gates.ts';
import { markChanges } from '../../../sync/records/mark-shared-changes.ts';
import { SyncRecords } from '../../../sync/records/sync-records.ts';
import { sharedTables } from '../../../sync/shared-tables.ts';
import { CompanyPcs } from '../../company-pcs.ts';
import { CompanyIsland } from '../company-island.ts';
import { KeyHolder } from './key-holder.test-support.ts';

const tables =
  `agents conversations devices engine_sessions kv chat_notes members messages people people_audit run_items schedules
  stamp_counters sync_marks sync_seen sync_units sync_waiting tasks tokens users wakes`.split(/\s+/);

export interface Network {
  clock: { now(): number };
  folder: string;
  /** A call of one PC that reaches another, if it does. */
  call(from: HonestPc, to: string, method: string, params: unknown): Promise<unknown>;
}

type Method = (params: unknown, caller: string) => unknown;

/** The runtime's own lists, rights, removals and sync of `users`, `devices` and `people`, without all else. */
export class HonestPc {
  readonly self: KeyHolder;
  readonly services: Services;
  readonly island: CompanyIsland;
  readonly methods: Record<string, Method> = {};
  readonly online = new Set<string>();
  /** It has heard of its removal. */
  isOut = false;

  constructor(
    readonly name: string,
    network: Network,
  ) {
    const { clock } = network;
    this.self = new KeyHolder(name);
    const { id, publicKey, key } = this.self;
    const db = smallDatabase();
    const log = memoryLog();
    const known: Record<string, unknown> = {
      db,
      clock,
      log,
      bus: new EventBus(),
      kv: new KvStore(db),
      sync: new CompanySync(),
      agents: { list: () => [], get: () => undefined },
      accounts: { list: () => [] },
      tasks: { list: () => [] },
      security: { current: () => ({ mode: 'trust' }) },
      settings: { get: () => ({ profile: { name: `Owner of ${name}`, company: '' }, onboarding: {} }), update() {} },
      host: { encrypt: async (text: string) => Buffer.from(text), decrypt: async (data: Buffer) => String(data) },
      workStop: { isRemoved: false, joined() {}, remove: async () => void (this.isOut = true) },
      identity: { deviceId: id, publicKey, sign: (data: Uint8Array) => fromBase64Url(this.self.sign(data)) },
    };
    this.services = new Proxy(known, { get: (all, at) => Reflect.get(all, at) ?? nobody }) as unknown as Services;
    const { services } = this;
    const revoke = (device: string) => {
      services.pcs.store.patch(device, { status: 'revoked', revokedAt: clock.now() });
      services.pcs.emit(device);
    };
    known.pcs = new CompanyPcs(services);
    known.pwa = { pairPhone: (phone: PairedPhone) => this.#pairPhone(phone) };
    known.devices = {
      hooks: {},
      linked: (device: string) => db.isOpen && services.pcs.emit(device),
      followRights() {},
      revoke,
      emit: (device: string) => services.pcs.emit(device),
      register: (method: string, handler: Method) => Object.assign(this.methods, { [method]: handler }),
      isOnline: (device: string) => this.online.has(device),
      call: (device: string, method: string, params: unknown) => network.call(this, device, method, params),
    };
    const own = { self: true, publicKey: key, fingerprint: sha256Hex(publicKey), pairedAt: clock.now() };
    services.pcs.store.upsert(testDevice(name, { id, ...own }));
    known.numbers = new Numbers({
      db,
      clock,
      log,
      bus: services.bus,
      stampIds: true,
      ownerName: () => '',
      paths: { data: network.folder, workspace: network.folder },
      betweenTurns: async (step) => step(),
    });
    known.people = new PeopleService(services);
    services.people.ensureOwner();
    markChanges(db, () => clock.now(), { people: sharedTables.people });
    markListChanges(db);
    this.island = new CompanyIsland(services, async (phone) => revoke(phone));
    const people = tableKinds(services).filter((kind) => kind.name === 'people');
    const { sync } = services;
    sync.records = new SyncRecords(services, [...listKinds(services), ...people]);
    sync.gates = new CompanyGates(services);
    const gossip = { heard() {}, merge() {}, grew() {} };
    Object.assign(sync, {
      links: {
        numbers: new NumbersExchange(services),
        wasAsked() {},
        agreeAnew: async () => {},
        heardSoon: async () => {},
        hearing: () => () => {},
        gossip,
      },
    });
    Object.assign(this.methods, syncMethods(services));
  }

  async start(): Promise<this> {
    await this.island.start();
    if (!this.island.keys.pub) await this.island.keys.makeInitial();
    this.services.sync.records.attach();
    return this;
  }

  stop(): void {
    this.island.stop();
    this.services.db.close();
  }

  #pairPhone({ info: { id, name, pub }, user, personId, joinedAs }: PairedPhone): string {
    const { pcs, clock } = this.services;
    const keys = { publicKey: pub, fingerprint: sha256Hex(fromBase64Url(pub)) };
    const relation = { user, personId, joinedAs, pairedAt: clock.now() };
    pcs.store.upsert(testDevice(name, { id, kind: 'phone', role: 'client', ...keys, ...relation }));
    pcs.emit(id);
    return id;
  }
}

type PairedPhone = Parameters<Services['pwa']['pairPhone']>[0];

let schema = '';

/** Numbers go through every table there is when they move, and thousands of companies are played. */
function smallDatabase(): Database {
  if (!schema) {
    const whole = new Database(':memory:');
    migrateSchema(whole);
    const sql = "SELECT sql, tbl_name FROM sqlite_master WHERE sql NOT NULL AND name NOT LIKE 'sqlite_%'";
    const parts = whole.all<{ sql: string; tbl_name: string }>(sql);
    schema = parts.flatMap((part) => (tables.includes(part.tbl_name) ? part.sql : [])).join(';');
    whole.close();
  }
  const db = new Database(':memory:');
  db.exec(`PRAGMA foreign_keys = OFF; ${schema}`);
  return db;
}
