import { eachField } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import { isOwnDevice } from '../../../common/records/device.ts';
import type { DeviceEntry, NumbersLists, OwnNumbers } from '../../../common/records/numbers.ts';
import { toldFacts, type UserFacts } from '../../../common/records/user-facts.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { ceoDevice, isCeo, liveDevice } from '../../devices/company/company-rights.ts';
import {
  enterDevicesLetInAt,
  type ListsWeight,
  listsOfOwnPc,
  weightOfLists,
  withFewNewDevices,
  withRemovals,
} from '../../devices/company/lists-within-rights.ts';
import { writeDeviceRows } from '../../devices/company/relations.ts';
import { settleToldVouchers } from '../../devices/company/told-vouchers.ts';
import { mergedAddresses } from '../../devices/mesh/device-info.ts';
import type { NumberingResult } from '../../numbers/merge/numbering-result.ts';
import type { PeerDevice, PeerLists, PeerUser } from '../../numbers/merge/peer-lists.ts';
import type { Services } from '../../services.ts';
import { keepsCompany } from '../members/seat.ts';
import type { SyncPeer } from '../sync-peer.ts';

/** Whoever looks at all devices after each of these does so for each slice. */
const toldAtOnce = 25;

const maxListed = 20_000;
const maxNameChars = 80;
const maxRefChars = 128;
const maxNumber = 999_999_999;

type Needs = Pick<Services, 'db' | 'kv' | 'sync' | 'numbers' | 'pcs' | 'devices' | 'log' | 'clock'>;
type Ask = (ours: unknown) => Promise<unknown>;

class Placed extends Error {
  constructor(readonly placement: Placement) {
    super('That device placed this one in the company.');
  }
}

/**
 * Keys and stamps name users and devices by number, so two devices agree on those before they exchange anything else, and
 * again whenever numbers moved on one of them.
 */
export class NumbersExchange {
  constructor(private readonly services: Needs) {}

  /** `ask` sends our lists, and gives what the device answers. */
  async ask({ id }: Pick<SyncPeer, 'id'>, ask: Ask): Promise<void> {
    const came = new Set<string>();
    let answer: unknown;
    try {
      answer = await this.#exchange(id, ask, came);
    } catch (error) {
      if (!(error instanceof Placed)) throw error;
      addAll(came, await this.#join(id, error.placement));
      answer = await this.#exchange(id, ask, came);
    }
    await this.#haveAgreed(id, answer, came);
  }

  async #exchange(id: string, ask: Ask, came: Set<string>): Promise<unknown> {
    const { numbers } = this.services;
    let answer: unknown;
    const hear = async (ours: NumbersLists) => {
      answer = await ask(this.#shownTo(id, ours));
      const placement = readPlacement(answer);
      if (placement) throw new Placed(placement);
    };
    const weight = this.#weightOf(id);
    if (weight === 'merged') {
      const merged = await numbers.exchange(async (ours) => {
        await hear(ours);
        return this.#read(id, answer);
      });
      addAll(came, merged);
      this.#copyPeople(id, answer);
    } else {
      await hear(numbers.lists());
      if (weight === 'followed') addAll(came, await this.#copy(id, answer));
    }
    return answer;
  }

  async answer(caller: string, params: unknown): Promise<unknown> {
    const { numbers, log } = this.services;
    const me = placeInOurLists(this.services, caller, readLists(params));
    if (me) {
      log.info('a PC from before is placed in the company', { deviceId: caller, ...me });
      return { ...this.#shownTo(caller, numbers.lists()), me };
    }
    const came = new Set<string>();
    const weight = this.#weightOf(caller);
    const merged = weight === 'merged' ? await numbers.answer(this.#read(caller, params)) : undefined;
    if (merged) {
      addAll(came, merged.result);
      this.#copyPeople(caller, params);
    }
    if (weight === 'followed') addAll(came, await this.#copy(caller, params));
    await this.#haveAgreed(caller, params, came);
    // Both must merge the same two lists.
    return this.#shownTo(caller, merged?.ours ?? numbers.lists());
  }

  /** Pages hear of each device of which the company says something else now. */
  async #copy(id: string, lists: unknown): Promise<NumberingResult> {
    const { numbers, pcs } = this.services;
    const result = await numbers.follow(this.#read(id, lists));
    for (const n of result.copied?.devices ?? []) pcs.emit(numbers.device(n)?.ref ?? '');
    return result;
  }

  /**
   * A PC that joined as a member's gets no records of people, also once its person leads the company: what it knows of them
   * are the lists of the owner's PCs.
   */
  #copyPeople(id: string, lists: unknown): void {
    const { numbers, db } = this.services;
    const [self, sender] = [numbers.self(), numbers.deviceByKey(this.#keyOf(id))];
    const isOwners = sender !== undefined && numbers.user(sender.user)?.ref === humanId;
    if (self && isOwners && !keepsCompany(db, self.device)) numbers.copyPeople(this.#read(id, lists));
  }

  /** Whether that PC, which our own lists do not know, may know which place this one has. */
  mayPlace(deviceId: string): boolean {
    const { joinedAs, revokedAt } = this.services.pcs.store.get(deviceId) ?? {};
    return joinedAs === 'employee' && revokedAt === undefined && awaitsPlace(this.services);
  }

  async #join(placerId: string, placement: Placement): Promise<NumberingResult> {
    if (!mayPlaceThis(this.services, placerId, placement)) {
      const text = 'That device placed this one in the company, but it may not place this device.';
      throw new OstrelError('forbidden', text);
    }
    const result = await this.services.numbers.join(placement, placement.me);
    this.services.log.info('this PC is a device of the company now', { ...placement.me });
    return result;
  }

  /** A PC whose port has changed is found again by those that were off meanwhile: others in its reach tell them. */
  #shownTo(deviceId: string, ours: NumbersLists): NumbersLists {
    const { pcs, devices: mesh, sync } = this.services;
    const peer = sync.records.peer(deviceId);
    const { users, devices } = sync.gates.lists?.(ours, peer) ?? ours;
    const addressesOf = ({ kind, ref }: NumbersLists['devices'][number]) =>
      kind === 'pc' && mesh.isOnline(ref) ? pcs.store.get(ref)?.addresses : undefined;
    return { users, devices: devices.map((device) => ({ ...device, addresses: addressesOf(device) })) };
  }

  #keyOf(deviceId: string): string {
    return this.services.pcs.store.get(deviceId)?.publicKey ?? '';
  }

  #weightOf(deviceId: string): ListsWeight {
    return weightOfLists(this.services.numbers, this.#keyOf(deviceId));
  }

  #read(deviceId: string, lists: unknown): PeerLists {
    const { numbers } = this.services;
    const told = withRemovals(this.services, readLists(lists), this.#isRemoved);
    const isCeos = ceoDevice(numbers, this.#keyOf(deviceId)) !== undefined;
    return isCeos ? withFewNewDevices(this.services, told) : listsOfOwnPc(numbers, told);
  }

  readonly #isRemoved = (key: string) => key !== '' && this.services.devices.hooks.company?.isRemoved(key) === true;

  /**
   * All that the lists change is written before anybody hears of it, and told in slices: they may be long. `came`: the devices
   * that they brought. What was let in here while the lists were on their way is none of these.
   */
  async #haveAgreed(id: string, lists: unknown, came: ReadonlySet<string>): Promise<void> {
    const news = this.services.db.tx(() => this.#settle(id, lists, came));
    for (let told = 0; told < news.length; told += toldAtOnce) {
      if (news.length > toldAtOnce) await nextRound();
      this.#tell(news.slice(told, told + toldAtOnce));
    }
  }

  /** Devices that came with the lists are linked like those that were paired here. */
  #tell(news: readonly string[]): void {
    const { pcs, devices: mesh } = this.services;
    for (const id of news) {
      const { kind, revokedAt } = pcs.store.get(id) ?? {};
      if (kind === 'pc' && revokedAt === undefined && !mesh.isOnline(id)) mesh.linked(id, 'inviter');
      else pcs.emit(id);
    }
  }

  /** Gives the devices that came with the lists. */
  #settle(id: string, lists: unknown, came: ReadonlySet<string>): string[] {
    const { db, numbers, pcs, devices: mesh, sync, clock } = this.services;
    const here = pcs.store.list({ includeRevoked: true }).map((device) => device.id);
    const known = new Set(here.filter((ref) => !came.has(ref)));
    const key = this.#keyOf(id);
    const told = readLists(lists);
    if (ceoDevice(numbers, key)) {
      for (const n of settleToldVouchers(numbers, key, told, ({ ref }) => !known.has(ref)))
        db.afterCommit(() => void sync.links.agreeAnew(numbers.device(n)?.ref ?? ''));
    } else enterDevicesLetInAt(numbers, key, told, { now: clock.now(), isRemoved: this.#isRemoved });
    sync.records.agree({ id });
    const counts = ceoDevice(numbers, key) !== undefined || isOwnDevice(numbers.deviceByKey(key), numbers.self());
    const reached = new Map(asObjects(asObject(lists).devices).map(({ ref, addresses }) => [ref, addresses]));
    const addressesOf = ({ ref }: DeviceEntry) => (counts ? reached.get(ref) : undefined);
    const devices = numbers.devices({ withRemoved: true });
    const news = devices.filter(({ ref }) => !known.has(ref));
    for (const device of devices)
      if (known.has(device.ref) && device.kind === 'pc' && !mesh.isOnline(device.ref))
        this.#follow(device.ref, addressesOf(device));
    writeDeviceRows(
      this.services,
      news.map((device) => ({ key: device.key, addresses: addressesOf(device) })),
    );
    return news.map(({ ref }) => ref);
  }

  #follow(pcId: string, addresses: unknown): void {
    const { pcs } = this.services;
    const pc = pcs.store.get(pcId);
    const merged = pc ? mergedAddresses(addresses, pc) : [];
    if (merged.some((address) => !pc?.addresses.includes(address))) pcs.store.patch(pcId, { addresses: merged });
  }
}

function addAll(came: Set<string>, { added }: NumberingResult): void {
  for (const ref of added.devices) came.add(ref);
}

type PlacementNeeds = Pick<Services, 'numbers' | 'pcs'>;

/** The lists of a company, and which place in them a PC has that still counts by itself. */
interface Placement extends PeerLists {
  me: OwnNumbers;
}

/** A PC that joined somebody's company, yet kept the numbering in which its own person is the owner. */
function awaitsPlace({ numbers, pcs }: PlacementNeeds): boolean {
  const self = numbers.self();
  const joined = pcs.store
    .list({ includeRevoked: true, kinds: ['pc'] })
    .some(({ joinedAs }) => joinedAs === 'employee');
  return joined && self !== undefined && numbers.user(self.user)?.ref === humanId;
}

/** The place in our lists of a PC whose own lists have its person as their owner. */
function placeInOurLists(services: PlacementNeeds, callerId: string, theirs: PeerLists): OwnNumbers | undefined {
  const { numbers, pcs } = services;
  const key = pcs.store.get(callerId)?.publicKey;
  const listed = theirs.devices.find((device) => key && device.key === key);
  const [self, device] = [numbers.self(), key ? liveDevice(numbers, key) : undefined];
  if (!listed || !self || !device || awaitsPlace(services)) return undefined;
  const isOwner = theirs.users.some(({ n, ref }) => n === listed.user && ref === humanId);
  const person = numbers.user(device.user);
  const mayPlace = isCeo(numbers.user(self.user)) || self.user === device.user;
  return isOwner && mayPlace && person && person.ref !== humanId ? { user: device.user, device: device.n } : undefined;
}

function readPlacement(answer: unknown): Placement | undefined {
  const { me, users, devices } = asObject(answer);
  if (!isPlainObject(me) || !Array.isArray(users) || !Array.isArray(devices)) return undefined;
  const { user, device } = me;
  if (!Number.isSafeInteger(user) || !Number.isSafeInteger(device)) return undefined;
  return { ...readLists(answer), me: { user: Number(user), device: Number(device) } };
}

/** Only the company that this PC joined, or another PC of its own person, says which numbers it has. */
function mayPlaceThis({ numbers, pcs }: PlacementNeeds, placerId: string, { me, users, devices }: Placement): boolean {
  const [self, own, placer] = [numbers.self(), pcs.self(), pcs.store.get(placerId)];
  if (!self || placer?.kind !== 'pc' || !placer.publicKey || numbers.user(self.user)?.ref !== humanId) return false;
  const listed = devices.find(({ key }) => key === placer.publicKey);
  const place = devices.find(({ n }) => n === me.device);
  const isListed = listed !== undefined && users.some(({ n }) => n === listed.user);
  const isMine = place?.user === me.user && (!place.key || !own?.publicKey || place.key === own.publicKey);
  const isOwnPerson = isOwnDevice(numbers.deviceByKey(placer.publicKey), self);
  return isListed && isMine && (placer.joinedAs === 'employee' || isOwnPerson);
}

/** The numbers lists of another device. An entry that does not hold is left out. */
function readLists(value: unknown): PeerLists {
  const { users, devices } = asObject(value);
  const read = <Entry>(list: unknown, entryFrom: (entry: JsonObject) => Entry | undefined) =>
    asObjects(list)
      .slice(0, maxListed)
      .flatMap((entry) => entryFrom(entry) ?? []);
  return { users: read(users, userFrom), devices: read(devices, deviceFrom) };
}

function userFrom(entry: JsonObject): PeerUser | undefined {
  const { n, ref, kind, addedAt, manager } = entry;
  if (!isNumber(n) || !isRef(ref)) return undefined;
  const rest = eachField<Omit<PeerUser, keyof UserFacts>>({
    n,
    ref,
    kind: kind === 'ai' ? 'ai' : 'human',
    addedAt: asNumber(addedAt),
    manager: isNumber(manager) ? manager : undefined,
  });
  return { ...rest, ...toldFacts(entry) };
}

function deviceFrom(entry: JsonObject): PeerDevice | undefined {
  const { n, user, kind, name, key, ref, commOnly, addedBy, addedAt, removedAt } = entry;
  if (!isNumber(n) || !isNumber(user) || !isRef(ref)) return undefined;
  return eachField<PeerDevice>({
    n,
    user,
    ref,
    kind: kind === 'pc' || kind === 'phone' ? kind : 'web',
    name: asText(name).slice(0, maxNameChars) || 'Device',
    key: asText(key).slice(0, maxRefChars),
    commOnly: commOnly === true,
    addedBy: isNumber(addedBy) ? addedBy : undefined,
    addedAt: asNumber(addedAt),
    removedAt: asNumber(removedAt),
  });
}

function isNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= maxNumber;
}

function isRef(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxRefChars;
}
