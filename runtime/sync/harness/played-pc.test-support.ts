import type { Row } from '../../../common/columns.ts';
import { appVersion } from '../../../common/version.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { type NumberedPc, numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { givenBefore } from '../../storage/numbers/given-before.ts';
import { noteRestored } from '../../storage/sync-units/restored.ts';
import { CompanySync } from '../company-sync.ts';
import { markListChanges } from '../kinds/lists/mark-list-changes.ts';
import type { SyncKind } from '../kinds/sync-kind.ts';
import { markChanges } from '../records/mark-shared-changes.ts';
import { SyncRecords } from '../records/sync-records.ts';
import { noteWholeRestore } from '../records/whole-restore.ts';
import { sharedTables } from '../shared-tables.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { plainDevices } from './plain-devices.test-support.ts';
import { plainUsers } from './plain-users.test-support.ts';
import { realKinds } from './real-kinds.test-support.ts';

export type DataFile = Record<string, Row[]>;

const tables = `devices users spaces agents conversations members tasks messages chat_notes kv stamp_counters
  sync_units sync_seen sync_waiting sync_marks`.split(/\s+/);

/** What the kinds of records look into, and the runtime's own steps. */
const besides =
  `people wakes runs run_items splits split_groups engine_sessions messages_fts tasks_fts files media drafts schedules
  accounts knowledge bridges`.split(/\s+/);

/** Numbers go through every table there is when they move, so a company that is only played has few. */
function smallDatabase(): Database {
  const db = databaseAt();
  const kept = [...tables, ...besides];
  db.run('PRAGMA foreign_keys = OFF');
  const all = db.all<{ name: string }>("SELECT name FROM pragma_table_list WHERE schema = 'main' AND type <> 'shadow'");
  for (const { name } of all) {
    if (!kept.includes(name) && !name.startsWith('sqlite_')) db.run(`DROP TABLE "${name}"`);
  }
  db.run('PRAGMA foreign_keys = ON');
  return db;
}

/** One PC of a company whose PCs all run in this process. */
export class PlayedPc {
  records: SyncRecords;
  readonly log = memoryLog();
  readonly #services: SyncRecords['services'];
  readonly #numbered: NumberedPc;
  #stop = () => {};

  constructor(
    readonly name: string,
    readonly now: () => number,
    /** When it was set up. */
    since = 0,
    private readonly makeKinds: (db: Database) => SyncKind[] = (db) => [
      plainUsers(db),
      plainDevices(db),
      ...realKinds(db, now),
    ],
  ) {
    this.#numbered = numberedPc(name, since, smallDatabase());
    const shared = Object.entries(sharedTables).filter(([name]) => tables.includes(name) || name === 'reads');
    markChanges(this.db, now, Object.fromEntries(shared));
    markListChanges(this.db);
    const pcs = { store: this.#numbered.devices, self: () => this.#numbered.devices.self() };
    const sync = new CompanySync();
    sync.gates = { outgoing: (unit) => unit, incoming: (wire) => ({ wire }), sent: () => {} };
    const { db, numbers } = this;
    this.#services = { db, numbers, log: this.log, clock: { now }, pcs, sync } as unknown as SyncRecords['services'];
    this.records = this.start();
  }

  get db(): Database {
    return this.#numbered.db;
  }

  get numbers(): NumberedPc['numbers'] {
    return this.#numbered.numbers;
  }

  /** Only what the data file holds is still known. */
  start(): SyncRecords {
    this.#stop();
    const records = new SyncRecords(this.#services, this.makeKinds(this.db));
    const detach = records.attach();
    this.#stop = () => {
      detach();
      // A process that has ended stamps nothing more, and one that has no number does not either.
      records.self = () => undefined;
    };
    this.records = records;
    return records;
  }

  /** As pairing leaves it. */
  know(other: PlayedPc, pairedAt = 1): void {
    if (this.#numbered.devices.get(other.name)) return;
    this.#numbered.devices.upsert(testDevice(other.name, { pairedAt, user: 1, caps: { version: appVersion } }));
  }

  peer(other: PlayedPc): SyncPeer {
    const peer = this.records.peer(other.name);
    if (!peer) throw new Error(`${this.name} does not know ${other.name}.`);
    return peer;
  }

  save(): DataFile {
    return Object.fromEntries(tables.map((table) => [table, this.db.all(`SELECT * FROM ${table}`)]));
  }

  /** Whatever ran on the file is gone. */
  load(file: DataFile): void {
    this.#fill(file);
    this.start();
  }

  #fill(file: DataFile): void {
    const { db } = this;
    db.tx(() => {
      db.run('PRAGMA defer_foreign_keys = ON');
      for (const table of tables.toReversed()) db.run(`DELETE FROM ${table}`);
      for (const table of tables) {
        if (table === 'sync_marks') db.run('DELETE FROM sync_marks');
        for (const row of file[table] ?? []) {
          const cells = Object.values(row) as SqlValue[];
          db.run(`INSERT INTO ${table} VALUES (${cells.map(() => '?')})`, cells);
        }
      }
    });
  }

  /** Puts an older state back as a restore does: nothing is counted twice. `whole`: on the other PCs, too. */
  restore(file: DataFile, whole = false): void {
    const highest = (sql: string) => Number(this.db.get(sql)?.n ?? 0);
    const before = givenBefore(this.db);
    const counter = Math.max(before.counter, highest('SELECT max(counter) AS n FROM stamp_counters'));
    const device = Math.max(before.device, highest('SELECT max(n) AS n FROM devices'));
    this.#fill(file);
    new KvStore(this.db).set('numbers', 'given-before', { counter, device }, 0);
    noteRestored(this.db, 0);
    if (whole) noteWholeRestore(this.db, this.now());
    this.start();
  }
}
