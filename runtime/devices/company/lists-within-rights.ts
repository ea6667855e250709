import { dropUndefined } from '../../../common/columns.ts';
import { completeDevice, type PeerDevice, type PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import type { Services } from '../../services.ts';
import { bringsOf } from '../../visibility/bring-limit.ts';
import { isCeo, isOnesOwn, liveDevice, maxDevicesOfMember } from './company-rights.ts';
import { entryWithinRights, freeNumber } from './entries-within-rights.ts';

/**
 * The company's lists are written on its CEOs' PCs alone, which agree among each other ("merged"). Every other PC copies them
 * ("followed"), and hands in one thing: devices that were let in at itself, for its own person ("read"). The PCs of one
 * member agree on that member's agents. What a phone or browser says of others counts for nothing ("ignored").
 */
export type ListsWeight = 'merged' | 'followed' | 'read' | 'ignored';

/** What the lists of that device are worth on this PC. */
export function weightOfLists(numbers: Numbers, key: string): ListsWeight {
  const [self, sender] = [numbers.self(), liveDevice(numbers, key)];
  if (!self || sender?.kind !== 'pc') return 'ignored';
  const [leadsHere, leadsThere] = [self.user, sender.user].map((user) => isCeo(numbers.user(user)));
  if (leadsThere) return leadsHere ? 'merged' : 'followed';
  return !leadsHere && isOnesOwn(numbers, sender) ? 'merged' : 'read';
}

/** The company's word that a device, known here or not, was removed. */
type IsRemoved = (publicKey: string) => boolean;

/**
 * When the device was removed, as far as the lists of others say so. A CEO's PC that this one has met goes by a signed word
 * alone: else whoever believes a stolen one would pass on that the honest ones are out.
 */
export function listedRemoval(
  { numbers, pcs }: Pick<Services, 'numbers' | 'pcs'>,
  { key = '', removedAt }: Pick<PeerDevice, 'key' | 'removedAt'>,
): number | undefined {
  const known = numbers.deviceByKey(key);
  const isCeosPc = known?.kind === 'pc' && isCeo(numbers.user(known.user));
  return isCeosPc && pcs.store.get(known.ref)?.lastSeenAt !== undefined ? known.removedAt : removedAt;
}

/** Whatever was removed comes as removed. */
export function withRemovals(
  services: Pick<Services, 'numbers' | 'pcs'>,
  { users, devices }: PeerLists,
  isRemoved: IsRemoved,
): PeerLists {
  const isGone = ({ key = '', removedAt }: PeerDevice) =>
    removedAt === undefined && !services.numbers.deviceByKey(key) && isRemoved(key);
  return {
    users,
    devices: devices.map((device) => {
      const removedAt = isGone(device) ? (device.addedAt ?? 1) : listedRemoval(services, device);
      return removedAt === device.removedAt ? device : dropUndefined({ ...device, removedAt });
    }),
  };
}

/** At a time. */
const maxNewAgents = 200;

/** How many of so many new devices come in now, of which others have told. A thief may hold one of the owner's PCs. */
export function takesNewDevices(services: Pick<Services, 'kv' | 'clock'>, told: number): number {
  return bringsOf(services, 'company', 'devices', told);
}

/** Of a CEO's PC. Those that are left out come with later lists of it. */
export function withFewNewDevices(
  services: Pick<Services, 'kv' | 'clock' | 'numbers'>,
  { users, devices }: PeerLists,
): PeerLists {
  const known = new Set(services.numbers.devices({ withRemoved: true }).flatMap(({ ref, key }) => [ref, key]));
  const news = devices.filter(({ ref = '', key = '' }) => !known.has(ref) && !known.has(key));
  const left = new Set(news.slice(takesNewDevices(services, news.length)));
  return { users, devices: devices.filter((device) => !left.has(device)) };
}

/** Of another PC of the same member: whom the company knows already, and agents that are new. */
export function listsOfOwnPc(numbers: Numbers, { users, devices }: PeerLists): PeerLists {
  const claims = new Map<string | number, number>();
  for (const claim of users.flatMap(({ n, ref }) => [n, ref])) claims.set(claim, (claims.get(claim) ?? 0) + 1);
  const single = users.filter(({ n, ref }) => claims.get(n) === 1 && claims.get(ref) === 1);
  const known = new Set(numbers.users().map(({ ref }) => ref));
  const hired = single.filter(({ kind, ref }) => kind === 'ai' && !known.has(ref)).slice(0, maxNewAgents);
  return {
    users: [...single.filter(({ ref }) => known.has(ref)), ...hired],
    devices: devices.filter(({ ref, key }) => numbers.deviceByRef(ref ?? '')?.key === key),
  };
}

/** Enters the devices that a member's PC has let in for its person, each by itself and under a number that is free here. */
export function enterDevicesLetInAt(
  numbers: Numbers,
  key: string,
  { devices }: PeerLists,
  { now, isRemoved }: { now: number; isRemoved: IsRemoved },
): void {
  const [sender, itself] = [liveDevice(numbers, key), devices.find((device) => device.key === key)];
  if (!sender || !itself) return;
  const letIn = devices.filter(
    ({ user, addedBy, removedAt }) => user === itself.user && addedBy === itself.n && removedAt === undefined,
  );
  for (const device of letIn.slice(0, maxDevicesOfMember)) {
    if (isRemoved(device.key ?? '')) continue;
    const n = freeNumber(numbers.devices({ withRemoved: true }), device.n);
    const entry = { ...completeDevice(device), n, user: sender.user, addedBy: sender.n };
    const given = entryWithinRights(numbers, { list: 'devices', entry }, { by: sender.n, now });
    if (given) numbers.put(given);
  }
}
