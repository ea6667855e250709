import { isPaired } from '../../common/devices/device-status.ts';
import { type LinkRole, linkRole } from '../../common/devices/link-role.ts';
import { nameAmong } from '../../common/named.ts';
import {
  type Device,
  isLinkablePhone,
  isOwnDevice,
  type LinkablePhone,
  withoutPublicKey,
} from '../../common/records/device.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import { isValidZone } from '../../common/time/zone.ts';
import type { Services } from '../services.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';
import { ReadOnce } from '../storage/read-once.ts';
import { personHere, seatOf } from '../sync/members/seat.ts';

/** Which PC this is, how the company's other PCs stand to it, and what runs on which of them. */
export class CompanyPcs {
  /** The rows of all devices, phones and browsers among them. */
  readonly store: DeviceStore;
  /** Asked for each of all PCs whenever one comes or goes. */
  readonly #read: ReadOnce;

  constructor(
    private readonly services: Pick<Services, 'db' | 'clock' | 'bus' | 'agents' | 'workStop' | 'kv' | 'numbers'>,
  ) {
    this.store = new DeviceStore(services.db, services.clock);
    this.#read = new ReadOnce(services.db);
  }

  /** Tells of a device whose row was written. */
  emit(deviceId: string): void {
    const { db, bus } = this.services;
    const device = this.store.get(deviceId);
    if (device) db.afterCommit(() => bus.emit('device.upserted', withoutPublicKey(device)));
  }

  self(): Device | undefined {
    return this.store.self();
  }

  /**
   * What people and agents are told that a device is called, so that it can be told from others of that name: `vm · no. 3`.
   * Without an id: this PC.
   */
  nameOf(id = this.self()?.id): string | undefined {
    const device = id === undefined ? undefined : this.store.get(id);
    if (!device?.name) return undefined;
    const others = this.store.list().filter((other) => other.id !== id);
    const kindOf = ({ kind }: Device) => (kind === 'pc' ? undefined : kind);
    const numbered = ({ n }: Device) => (n === undefined ? undefined : `no. ${n}`);
    return nameAmong(device.id, [device, ...others], ({ name }) => cleanName(name), [kindOf, numbered]);
  }

  /** As whom this PC's person stands in the records that lie here. */
  person(): string {
    return this.#read.get('person here', () => personHere(this.services.db));
  }

  /** The PCs of the company at which that person sits, but for this one. */
  of(personId: string): Device[] {
    const self = this.self();
    if (personId === this.person()) return this.own((pc) => isOwnDevice(pc, self));
    return this.linked().filter((pc) => pc.personId === personId || this.whoAt(pc) === personId);
  }

  /** The time zone of somebody who sits elsewhere, as a PC of theirs tells it. */
  zoneOf(personId: string): string | undefined {
    if (personId === this.person()) return undefined;
    return this.of(personId).find(({ caps }) => caps.zone && isValidZone(caps.zone))?.caps.zone;
  }

  /** The phones of that person whose app links with PCs, linked now or not. Agents here use those of `humanId` (`phonesForAgents`). */
  phonesOf(personId: string): LinkablePhone[] {
    const user = this.services.numbers.userOf(personId)?.n;
    const phones = this.store.list({ kinds: ['phone'], whose: 'everybody' });
    return phones.filter(isLinkablePhone).filter((phone) => isOwnDevice(phone, { user }));
  }

  /** Who sits at a device, as the company's records name them. */
  whoAt({ n = 0 }: Device): string | undefined {
    return this.#read.get(`who at ${n}`, () => seatOf(this.services.db, n)?.who);
  }

  /** For a `device` parameter: none means here. */
  isThisPc(deviceId: string | undefined): boolean {
    return deviceId === undefined || deviceId === this.self()?.id;
  }

  /** The other PCs of the company that are linked with this one, reachable or not. */
  linked(): Device[] {
    return this.store.list({ kinds: ['pc'] }).filter((pc) => !pc.self && isPaired(pc));
  }

  /** The linked PCs that are the person's own, as against a colleague's or an employer's: all keep the same records. */
  own(isMeant: (pc: Device) => boolean = () => true): Device[] {
    const personAt = (n = 0) => this.#read.get(`person at ${n}`, () => seatOf(this.services.db, n)?.personId);
    const person = personAt(this.self()?.n);
    return this.linked().filter((pc) => isMeant(pc) && linkRole(pc) === 'ceo' && personAt(pc.n) === person);
  }

  /**
   * The member whose PC it is; nothing for a PC of the company. It stays theirs when they are made a CEO, though the link is
   * one of leaders from then on.
   */
  memberAt({ n, personId, joinedAs }: Device): string | undefined {
    return personId || (joinedAs ? undefined : seatOf(this.services.db, n ?? 0)?.personId);
  }

  /**
   * As whose PC it counts here. A member's PC stays its person's own when they are made a CEO: others lead the company, and
   * not what lies there.
   */
  roleOf(device: Device): LinkRole {
    const role = linkRole(device);
    if (role !== 'ceo' || isOwnDevice(device, this.self()) || !this.isMembers()) return role;
    return this.memberAt(device) === undefined ? 'employer' : 'employee';
  }

  /** Whether this PC is a member's own, who may lead the company by now. */
  isMembers(): boolean {
    const self = this.self();
    return self !== undefined && this.memberAt(self) !== undefined;
  }

  /** On a member's PC, those that have the records of the company they work for. That of a member who was made a CEO has not. */
  ofCompany(): Device[] {
    return this.linked().filter((pc) => this.isFirms(pc));
  }

  isFirms(pc: Device): boolean {
    return !pc.self && pc.kind === 'pc' && this.roleOf(pc) === 'employer' && this.#hasCompany(pc.n);
  }

  #hasCompany(n = 0): boolean {
    return this.#read.get(`company at ${n}`, () => {
      const seat = seatOf(this.services.db, n);
      return !seat?.personId && !seat?.isUnproven;
    });
  }

  /** On a member's PC: the company lists and names the device, for it is somebody else's. */
  isOnlyListed(device: Pick<Device, 'user'>): boolean {
    return this.hasEmployer() && !isOwnDevice(device, this.self());
  }

  /** Whether it is one of `own`. A phone or browser never is: whose that is, `isOwnDevice` tells. */
  isOwnPc(pcId: string): boolean {
    return this.own(({ id }) => id === pcId).length > 0;
  }

  /** Whose device it is, when it belongs to somebody else. The PCs of all who lead the company count as its own. */
  colleagueOf(deviceId: string): string | undefined {
    const device = this.store.get(deviceId);
    if (!device || device.kind === 'pc') return device?.personId;
    return isOwnDevice(device, this.self()) ? undefined : this.whoAt(device);
  }

  /** On an employee's PC the company's data is that of the firm which the person works for. */
  hasEmployer(): boolean {
    return this.store.hasEmployer();
  }

  /** The other PC on which an agent runs; nothing when it runs on this one. */
  agentElsewhere(agentId: string): string | undefined {
    const deviceId = this.services.agents.get(agentId)?.deviceId;
    return this.isThisPc(deviceId) ? undefined : deviceId;
  }

  /** Whether the schedules of an agent, or of a person, fire on this PC: while an agent moves, on the one that it is leaving. */
  ownerRunsHere(ownerId: string): boolean {
    return this.services.agents.get(ownerId) ? !this.agentElsewhere(ownerId) : this.#leadsOwn();
  }

  /** Whether this PC does what a company needs done once, as drawing its picture. */
  keepsCompanyDuties(): boolean {
    return !this.hasEmployer() && this.#leadsOwn();
  }

  /**
   * The same for a task without an agent: ringing it, and finding it an owner. At an employer, the company sees to the
   * tasks that came from there, and nobody else to the person's own.
   */
  seesTo(taskId: string): boolean {
    return this.#leadsOwn() && !(this.hasEmployer() && this.services.kv.has('sync.origin', `tasks/${taskId}`));
  }

  /** For an employee's PC that reaches none of the firm's, which would else do this for the person. */
  standsInForFirm(): boolean {
    const reachesFirm = () => this.linked().some((pc) => linkRole(pc) === 'employer' && pc.status === 'online');
    return this.hasEmployer() && this.#leadsOwn() && !reachesFirm();
  }

  /** Of the person's PCs that see each other, the one with the lowest id leads. Nothing when that is this one. */
  leader(): string | undefined {
    const ownId = this.self()?.id ?? '';
    const before = this.own(({ id, status }) => status === 'online' && id < ownId);
    return before.map(({ id }) => id).sort()[0];
  }

  #leadsOwn(): boolean {
    return !this.services.workStop.isClosed && this.leader() === undefined;
  }
}
