// Who may do what with the company's people and devices. Every door asks here: a linked device proves who it is, and
// nothing more. A right comes from the caller's entry in the company's lists, and ends with it.

import type { LinkRole } from '../../../common/devices/link-role.ts';
import { type AskedMethod, askedMethods } from '../../../common/methods/changing-methods.ts';
import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { wordsWhere } from '../../../common/word-rules.ts';
import type { Numbers } from '../../numbers/numbers.ts';

export type Lists = Pick<Numbers, 'self' | 'user' | 'device' | 'deviceByKey' | 'devices' | 'isClaimed'>;

/** Whoever is made a CEO keeps what a member may do: their PC goes on as a member's. */
const roles: Readonly<Record<LinkRole, { leads: boolean; isOwn: boolean; isMember: boolean }>> = {
  ceo: { leads: true, isOwn: true, isMember: true },
  employee: { leads: false, isOwn: false, isMember: true },
  employer: { leads: true, isOwn: false, isMember: false },
};
const anyPc = wordsWhere(roles, () => true);
const leaders = wordsWhere(roles, ({ leads }) => leads);
const ownPcs = wordsWhere(roles, ({ isOwn }) => isOwn);
const members = wordsWhere(roles, ({ isMember }) => isMember);

/** What linked PCs may do with a method of this one. */
export interface PeerRule {
  callers: readonly LinkRole[];
  /** The largest call. */
  bytes: number;
  /** So many calls of one PC run at the same time. The others wait. */
  atOnce: number;
}

type Rule = (callers: readonly LinkRole[]) => PeerRule;

/** A question or a press. Some wait for news. */
const brief: Rule = (callers) => ({ callers, bytes: 64 * 1024, atOnce: 64 });
/** With what a person has written. */
const text: Rule = (callers) => ({ callers, bytes: mebibyte, atOnce: 64 });
/** Lists, records and files, in the call or in its answer. */
const bulk: Rule = (callers) => ({ callers, bytes: 8 * mebibyte, atOnce: 16 });
/** For as many agents as a company may have at work. */
const work: Rule = (callers) => ({ callers, bytes: 8 * mebibyte, atOnce: 256 });

/**
 * Which linked PCs may call what on this one, and how much of it. Whoever registers a method first decides here. Callers
 * hold themselves to the same, so a later version may raise a bound, and lowers none.
 */
export const peerRights = {
  // What members write in the company's chats and tasks.
  ...(Object.fromEntries(askedMethods.map((name) => [name, text(members)])) as Record<AskedMethod, PeerRule>),
  ping: brief(anyPc),
  'device.caps': brief(anyPc),
  'device.addresses': text(anyPc),
  'device.bye': brief(anyPc),
  'company.state': bulk(anyPc),
  'remote.requests': text(anyPc),
  'remote.decide': text(anyPc),
  'tools.call': work(leaders),
  'files.put': bulk(leaders),
  'computer.preview': bulk(leaders),
  'computer.programs': work(ownPcs),
  'security.answer': text(ownPcs),
  'system.update': brief(ownPcs),
  'side.open': text(leaders),
  'side.pull': brief(anyPc),
  'side.pullPart': brief(anyPc),
  'side.input': text(anyPc),
  'side.nav': text(anyPc),
  'browser.list': brief(ownPcs),
  'browser.pull': brief(anyPc),
  'browser.pullPart': brief(anyPc),
  'browser.input': text(anyPc),
  'browser.navigate': text(anyPc),
  'browser.takeover': brief(anyPc),
  'pane.put': text(anyPc),
  'pane.remove': text(anyPc),
  'pane.share': text(ownPcs),
  'pane.relay': bulk(members),
  'calendar.ask': text(anyPc),
  'calls.peer': text(anyPc),
  'notes.changed': text(leaders),
  'blocks.event': bulk(members),
  'people.name': text(members),
  'people.notices': text(members),
  'people.reads': text(anyPc),
  'sync.have': bulk(anyPc),
  'sync.units': bulk(anyPc),
  'sync.seen': bulk(anyPc),
  'sync.lists': bulk(anyPc),
  'sync.digest': bulk(anyPc),
  'sync.wakes': bulk(anyPc),
  'sync.file': bulk(ownPcs),
  'sync.ledger': bulk(ownPcs),
  'sync.live': bulk(leaders),
  'sync.live.cancel': text(ownPcs),
  'work.press': text(ownPcs),
  'splits.merge': text(ownPcs),
  'agents.handover': work(members),
  'agents.models': text(ownPcs),
  'logins.renew': text(members),
  'files.path': bulk(anyPc),
  'files.ofLine': bulk(anyPc),
  'tabs.position': text(leaders),
  'notices.show': text(leaders),
} satisfies Record<string, PeerRule>;

export type PeerMethod = keyof typeof peerRights;

const unknownMethod = brief([]);

/** Calls of unknown methods are only refused, and bounded together. */
export function peerRule(method: string): PeerRule {
  return Object.hasOwn(peerRights, method) ? peerRights[method as PeerMethod] : unknownMethod;
}

/** What a device asks for: its person's My ID makes it that person's, the Company ID names nobody yet. */
export interface Joining {
  kind: 'company' | 'personal';
  user?: { n: number };
}

/** A member has few devices. More would be made up, and each costs every PC of the company time. */
export const maxDevicesOfMember = 20;

/** The device, unless it, its person, or whoever brought it in was removed. */
export function liveDevice(numbers: Lists, key: string): DeviceEntry | undefined {
  const device = numbers.deviceByKey(key);
  return device && isIn(numbers, device) ? device : undefined;
}

/** Nobody stays in on the word of somebody who is out: a thief would, by what they had brought in. */
export function isIn(numbers: Lists, device: DeviceEntry): boolean {
  const self = numbers.self()?.device;
  const met = new Set<number>();
  for (let at: DeviceEntry | undefined = device; at; at = voucherOf(numbers, at)) {
    if (met.has(at.n) || isGone(numbers, at)) return false;
    if (at.n === self) return true;
    met.add(at.n);
  }
  return true;
}

/** Whether the device is in only because the other once was. */
export function restsOn(numbers: Lists, device: DeviceEntry, other: number): boolean {
  const met = new Set<number>();
  for (let at: DeviceEntry | undefined = device; at && !met.has(at.n); at = voucherOf(numbers, at)) {
    if (at.addedBy === other) return true;
    met.add(at.n);
  }
  return false;
}

/** Removed itself, or with its person. One whose voucher has gone may still come back on another's word. */
export function isGone(numbers: Lists, { removedAt, user }: DeviceEntry): boolean {
  const owner = removedAt === undefined ? numbers.user(user) : undefined;
  return !owner || owner.status === 'removed';
}

/** Whoever brought the device in, as far as it is known here. */
function voucherOf(numbers: Lists, { addedBy }: DeviceEntry): DeviceEntry | undefined {
  return addedBy === undefined ? undefined : numbers.device(addedBy);
}

/** Whether this PC's word brought the device in. A phone or browser at which somebody said yes has no word of its own. */
export function standsFor(numbers: Lists, device: DeviceEntry): boolean {
  const self = numbers.self();
  // Nobody takes a member's word for others.
  if (!self || (device.user !== self.user && !isCeo(numbers.user(self.user)))) return false;
  const met = new Set<number>();
  let voucher = voucherOf(numbers, device);
  while (voucher && voucher.kind !== 'pc' && !met.has(voucher.n)) {
    met.add(voucher.n);
    voucher = voucherOf(numbers, voucher);
  }
  return device.addedBy === undefined || voucher?.n === self.device;
}

export function ceoDevice(numbers: Lists, key: string): DeviceEntry | undefined {
  const device = liveDevice(numbers, key);
  return device && isCeo(numbers.user(device.user)) ? device : undefined;
}

export function isCeo(user: UserEntry | undefined): boolean {
  return user?.role === 'ceo' && user.status !== 'removed';
}

/**
 * Whether a device of the same person is trusted with what that person keeps on this one. A CEO lets devices into the
 * company, not into a member's things: on a member's PC, only those count that the member's own devices let in, or that the
 * member has claimed here.
 */
export function isOnesOwn(numbers: Lists, device: DeviceEntry): boolean {
  const self = numbers.device(numbers.self()?.device ?? 0);
  if (!self || self.user !== device.user) return false;
  if (isCeo(numbers.user(self.user))) return true;
  const entrants = ownVouchers(numbers, device);
  return entrants.at(-1)?.n === ownVouchers(numbers, self).at(-1)?.n || entrants.some(({ n }) => numbers.isClaimed(n));
}

/** The device, the one of the same person that let it in, and so on. */
function ownVouchers(numbers: Lists, device: DeviceEntry): DeviceEntry[] {
  const found: DeviceEntry[] = [];
  for (let at: DeviceEntry | undefined = device; at?.user === device.user; at = voucherOf(numbers, at)) {
    if (found.some(({ n }) => n === at?.n)) break;
    found.push(at);
  }
  return found;
}

const notListed = "This device is not in the company's devices list.";
const othersDevice = 'Only a device of that person or of a CEO adds a device for an existing person.';
const onlyOwn = 'Only a device of a CEO lets new people in. A member adds their own devices, by My ID.';

/** Why the device may not answer a request to join, for that user or for a new person. */
export function mayAddDevice(
  numbers: Lists,
  key: string,
  target: number | 'new',
  kind: Joining['kind'],
): string | undefined {
  const device = liveDevice(numbers, key);
  if (!device) return notListed;
  if (ceoDevice(numbers, key)) return undefined;
  if (target !== 'new' && target !== device.user) return othersDevice;
  if (target === 'new' || kind !== 'personal') return onlyOwn;
  return hasRoomForDevice(numbers, device.user) ? undefined : `A member has at most ${maxDevicesOfMember} devices.`;
}

/**
 * Whether this PC takes that one's word for who asks there, and for the code to compare. A member's PC could show the owner
 * the code of a device that it is about to take over.
 */
export function countsForRequests(numbers: Lists, key: string): boolean {
  const device = liveDevice(numbers, key);
  return device !== undefined && (ceoDevice(numbers, key) !== undefined || isOnesOwn(numbers, device));
}

/** Only who could say yes hears of it. */
export function mayShowRequest(numbers: Lists, key: string, { kind, user }: Joining): boolean {
  const device = liveDevice(numbers, key);
  if (!device) return false;
  return ceoDevice(numbers, key) !== undefined || (kind === 'personal' && user?.n === device.user);
}

export function mayRemoveDevices(numbers: Lists, key: string): string | undefined {
  return ceoDevice(numbers, key) ? undefined : 'Only a device of a CEO removes devices.';
}

export function mayChangeCompany(numbers: Lists, key: string): string | undefined {
  return ceoDevice(numbers, key) ? undefined : 'Only a device of a CEO changes this.';
}

/** For one more device, besides those that come with it. */
export function hasRoomForDevice(numbers: Lists, user: number, coming = 0): boolean {
  return numbers.devices().filter((device) => device.user === user).length + coming < maxDevicesOfMember;
}
