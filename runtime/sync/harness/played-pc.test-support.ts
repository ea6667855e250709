import type { VersionVector } from '../../../common/records/sync-unit.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { type NumberedPc, numberedPc, testDevice } from '../../../tests/support/numbered-pc.ts';
import type { Database } from '../../storage/database.ts';
import { CompanySync } from '../company-sync.ts';
import type { SyncKind } from '../kinds/sync-kind.ts';
import { markChanges } from '../records/mark-changes.ts';
import { SyncRecords } from '../records/sync-records.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { plainKinds } from './plain-kinds.test-support.ts';

/** One PC of a company whose PCs all run in this process. */
export class PlayedPc {
  records: SyncRecords;
  readonly log = memoryLog();
  readonly #services: SyncRecords['services'];
  readonly #numbered: NumberedPc;

  constructor(
    readonly name: string,
    readonly now: () => number,
    private readonly makeKinds: (db: Database) => SyncKind[] = plainKinds,
  ) {
    this.#numbered = numberedPc(name);
    markChanges(this.db, now);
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
    this.records = new SyncRecords(this.#services, this.makeKinds(this.db));
    this.records.attach();
    return this.records;
  }

  /** As pairing leaves it. */
  know(other: PlayedPc, pairedAt = 1): void {
    this.#numbered.devices.upsert(testDevice(other.name, { pairedAt, user: 1 }));
  }

  peer(other: PlayedPc): SyncPeer {
    const peer = this.records.peer(other.name);
    if (!peer) throw new Error(`${this.name} does not know ${other.name}.`);
    return peer;
  }

  /** All that the other lacks, in one call. */
  async sendAll(to: PlayedPc): Promise<VersionVector> {
    const { records } = this;
    records.agree(to.peer(this));
    to.records.agree(to.peer(this));
    records.settle();
    const claim = records.vector();
    const theirs = to.records.vector();
    const lacking = records.kinds.flatMap(({ name }) => records.units.lacking(name, theirs));
    const units = (await Promise.all(lacking.map((unit) => records.wireOf(unit)))).flatMap((wire) => wire ?? []);
    const { seen } = await to.records.apply(structuredClone({ units, seen: claim }), to.peer(this));
    return seen;
  }
}
