import { linkRole } from '../../../../common/devices/link-role.ts';
import type { SyncUnit } from '../../../../common/records/sync-unit.ts';
import { mayLink } from '../../mesh/may-link.ts';
import { CompanyJoining } from '../../pairing/company-joining.ts';
import { linkAcceptedDevice } from '../../pairing/link-accepted-device.ts';
import { type PeerMethod, peerRights } from '../company-rights.ts';
import { createNewcomer } from '../list-newcomer.ts';
import { HonestPc, type Network } from './honest-pc.test-support.ts';
import type { KeyHolder } from './key-holder.test-support.ts';

/** Whose the device becomes: somebody's who is in already, or a new member's. */
export interface Whose {
  person?: string;
  newName?: string;
}

/** The PCs of a company in one process, and what people press on them. */
export class Company implements Network {
  time = Date.UTC(2026, 2, 2, 9);
  readonly clock = { now: () => this.time };
  readonly pcs: HonestPc[] = [];

  constructor(readonly folder: string) {}

  async add(name: string): Promise<HonestPc> {
    this.time += 1000;
    const pc = await new HonestPc(name, this).start();
    this.pcs.push(pc);
    return pc;
  }

  /** Both sides pressed yes. The device gets what pairing gives it, and whoever it now belongs to is told. */
  async join(device: HonestPc | KeyHolder, at: HonestPc, { person, newName }: Whose): Promise<string> {
    const { services, island } = at;
    const { numbers } = services;
    const itself = device instanceof HonestPc ? device.self : device;
    const createPerson = (person: { name: string }) => createNewcomer(services, person);
    const parts = { island, newcomers: { add() {}, has: () => false }, createPerson, companyName: () => 'Company' };
    const user = person === undefined ? undefined : numbers.userOf(person)?.n;
    const newPerson = newName ? { name: newName } : undefined;
    const request = { info: itself.info, kind: 'company', isShort: false, user, newPerson } as const;
    const answer = structuredClone(await linkAcceptedDevice(services, parts, request));
    if (device instanceof HonestPc) {
      const joining = new CompanyJoining({ services: device.services, island: device.island, joinedCompany() {} });
      await joining.offer({ answer, from: at.self.info }).take();
    }
    return numbers.user(numbers.deviceByKey(itself.key)?.user ?? 0)?.ref ?? '';
  }

  /** Whether that device gets through the door of the PC, by its row there or by the signed rows of its hello. */
  async admits(to: HonestPc, { id, key, kind, publicKey }: KeyHolder, rows: readonly object[] = []): Promise<boolean> {
    const { pcs, devices: mesh } = to.services;
    const { company } = mesh.hooks;
    const isKnown = () => {
      const row = pcs.store.list().find((device) => device.publicKey === key);
      return row?.id === id && mayLink(row, company);
    };
    if (isKnown() || rows.length === 0 || kind !== 'pc') return isKnown();
    return (await company?.admit(structuredClone(rows) as never, publicKey, id)) === true && isKnown();
  }

  /** A call as it arrives: the PC knows who calls, and what that role may ask for. */
  async receive(to: HonestPc, from: KeyHolder, method: string, params: unknown): Promise<unknown> {
    const { pcs, devices: mesh } = to.services;
    const row = pcs.store.get(from.id);
    if (!mayLink(row, mesh.hooks.company)) throw new Error('not linked');
    const roles: readonly string[] = peerRights[method as PeerMethod].callers;
    if (!roles.includes(linkRole(row))) throw new Error('not for that role');
    return structuredClone(await to.methods[method]?.(structuredClone(params), from.id));
  }

  async call(from: HonestPc, id: string, method: string, params: unknown): Promise<unknown> {
    const to = this.pcs.find(({ self }) => self.id === id);
    return to ? this.receive(to, from.self, method, params) : {};
  }

  /** They come into each other's reach, and tell each other all they have. Gives why that did not come to an end. */
  async meet(a: HonestPc, b: HonestPc): Promise<string | undefined> {
    const rowsOf = ({ services }: HonestPc) => services.devices.hooks.company?.rows() ?? [];
    const areLinked = [await this.admits(b, a.self, rowsOf(a)), await this.admits(a, b.self, rowsOf(b))];
    const ways = [
      [a, b],
      [b, a],
    ] as const;
    if (areLinked.includes(false)) {
      // Whoever was removed hears of it at the door.
      for (const [from, to] of ways) {
        const removals = from.services.devices.hooks.company?.removalsOf?.(to.self.key)?.();
        to.services.devices.hooks.company?.heardRemovals?.(structuredClone(removals), from.self.id, true);
      }
      return 'not linked';
    }
    for (const [from, to] of ways) {
      from.online.add(to.self.id);
      from.services.pcs.store.seen(to.self.id, 'online', this.time);
    }
    let fault: string | undefined;
    for (let round = 0; round === 0 || (fault && round < 4); round++) {
      fault = undefined;
      try {
        for (const [from, to] of ways) {
          await from.island.linkUp(to.self.id);
          await this.#tell(from, to);
        }
      } catch (error) {
        fault = (error as Error).message;
      }
    }
    for (const [from, to] of ways) from.online.delete(to.self.id);
    return fault;
  }

  /** As a link-up does: first the lists, then the records one by one. */
  async #tell(from: HonestPc, to: HonestPc): Promise<void> {
    const { records, gates, links } = from.services.sync;
    const { id } = to.self;
    await links.numbers.ask({ id }, (ours) => this.call(from, id, 'sync.lists', ours));
    await records.stampRecords();
    const peer = records.peer(id);
    if (!peer) throw new Error(`${to.name} has no place`);
    const units: SyncUnit[] = records.kinds.flatMap(({ name }) => records.units.lacking(name, {}, undefined, 10_000));
    const wires = await Promise.all(units.map((unit) => records.wireOf(unit)));
    const sent = wires.flatMap((wire) => (wire && gates.outgoing(wire, peer)) ?? []);
    await this.call(from, id, 'sync.units', { units: sent });
  }

  /** Gives why PCs that may link could not. */
  async meetAll(rounds = 3): Promise<string[]> {
    let faults: string[] = [];
    for (let round = 0; round < rounds; round++) {
      faults = [];
      for (const [at, a] of this.pcs.entries()) {
        for (const b of this.pcs.slice(at + 1)) {
          this.time += 1000;
          const fault = await this.meet(a, b);
          if (fault && fault !== 'not linked') faults.push(`${a.name} and ${b.name}: ${fault}`);
        }
      }
    }
    return faults;
  }

  stop(): void {
    for (const pc of this.pcs) pc.stop();
  }
}
