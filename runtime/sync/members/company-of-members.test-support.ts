import { OstrelError } from '../../../common/errors.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { ManualTimers } from '../../../tests/support/manual-timers.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { settleDeviceRelations } from '../../devices/company/relations.ts';
import type { Services } from '../../services.ts';
import { syncKinds } from '../kinds/sync-kinds.ts';
import { syncMethods } from '../links/peer-methods.ts';
import { SyncLinks } from '../links/sync-links.ts';
import { SyncRecords } from '../records/sync-records.ts';
import { CatchUp } from './catch-up.ts';
import { CompanyGates } from './company-gates.ts';

interface Sent {
  from: PlayedPc;
  to: PlayedPc;
  units: SyncUnitWire[];
}

/** A company whose PCs all run in this process: two of the owner's, Ann's and Bob's. */
export class CompanyOfMembers {
  readonly clock = new ManualClock();
  readonly timers = new ManualTimers(this.clock);
  readonly pcs: PlayedPc[] = [];
  /** Hears of each call that carries records, as it leaves. */
  onSent: (sent: Sent) => void = () => {};

  static async start() {
    const company = new CompanyOfMembers();
    const home = await company.#add('home');
    const ann = home.services.people.save({ name: 'Ann' }).id;
    const bob = home.services.people.save({ name: 'Bob' }).id;
    const office = await company.#join(home, 'office');
    const anns = await company.#join(home, 'anns', ann);
    const bobs = await company.#join(home, 'bobs', bob);
    return { company, home, office, anns, bobs, ann, bob };
  }

  /** Links all that may be linked, and lets everything that follows happen. */
  async meet(...pcs: PlayedPc[]): Promise<void> {
    const all = pcs.length > 0 ? pcs : this.pcs;
    for (const a of all) for (const b of all) if (a !== b) a.reach(b);
    await this.settle();
  }

  async settle(ms = 1500): Promise<void> {
    for (let at = 0; at < ms; at += 100) {
      for (let round = 0; round < 5; round++) await new Promise(setImmediate);
      await this.timers.pass(100);
    }
  }

  async #add(name: string): Promise<PlayedPc> {
    const pc = new PlayedPc(name, await testServices(), this);
    this.pcs.push(pc);
    this.clock.advance(1000);
    return pc;
  }

  async #join(home: PlayedPc, name: string, personId?: string): Promise<PlayedPc> {
    const pc = await this.#add(name);
    const { numbers } = home.services;
    home.know(pc, { personId, user: personId ? numbers.userOf(personId)?.n : 1 });
    const entry = numbers.deviceByRef(pc.id);
    if (!entry) throw new Error(`${name} got no number.`);
    pc.know(home, { joinedAs: personId ? 'employee' : undefined });
    await pc.services.numbers.join(numbers.lists(), { user: entry.user, device: entry.n });
    settleDeviceRelations(pc.services);
    for (const { id } of pc.services.pcs.store.list()) pc.services.pcs.emit(id);
    pc.start();
    return pc;
  }
}

export class PlayedPc {
  readonly offline = new Set<string>();
  gates!: CompanyGates;
  #methods: Record<string, (params: unknown, caller: string) => Promise<unknown>> = {};

  constructor(
    readonly name: string,
    readonly services: Services,
    private readonly company: CompanyOfMembers,
  ) {
    Object.assign(services, { clock: company.clock });
    Object.assign(services.devices, {
      isOnline: (id: string) => !this.offline.has(id),
      call: (id: string, method: string, params: unknown) => this.#call(id, method, params),
    });
    this.start();
  }

  get id(): string {
    return this.services.pcs.self()?.id ?? '';
  }

  know(other: PlayedPc, relation: { personId?: string; joinedAs?: 'employee'; user?: number }): void {
    const self = other.services.pcs.self();
    if (!self) throw new Error(`${other.name} has no row.`);
    const { n: _, user: __, ...row } = self;
    this.services.pcs.store.upsert({ ...row, self: false, pairedAt: this.company.clock.now(), ...relation });
    this.services.pcs.emit(self.id);
  }

  start(): void {
    const { services, company } = this;
    const { sync } = services;
    sync.records = new SyncRecords(services, syncKinds(services));
    this.gates = new CompanyGates(services);
    sync.gates = this.gates;
    sync.links = new SyncLinks(services, company.timers);
    this.#methods = syncMethods(services);
    new CatchUp(services, this.gates, company.timers).attach();
    sync.records.attach();
    sync.links.attach();
  }

  /** Brings the link up where both know each other. */
  reach(other: PlayedPc): void {
    if (this.services.sync.records.peer(other.id)) this.services.sync.links.online(other.id);
  }

  async #call(id: string, method: string, params: unknown): Promise<unknown> {
    const to = this.company.pcs.find((pc) => pc.id === id);
    if (!to || this.offline.has(id)) throw new OstrelError('unavailable', 'The linked device is offline.');
    const given = structuredClone(params) as { units?: SyncUnitWire[] };
    if (method === 'sync.units') this.company.onSent({ from: this, to, units: given.units ?? [] });
    return structuredClone(await to.#methods[method]?.(given, this.id));
  }
}
