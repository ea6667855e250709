import type { PeerDevice, PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import { ceoDevice, hasRoom, liveDevice } from './company-rights.ts';

/** The company's word that a device, known here or not, was removed. */
type IsRemoved = (publicKey: string) => boolean;

/**
 * The lists of another device as far as its word goes: a member's PC makes nobody a CEO, and brings in devices of that
 * member only. Owners go by their ids, for numbers may differ yet. Whatever was removed comes as removed.
 */
export function listsWithinRights(
  numbers: Numbers,
  key: string,
  { users, devices }: PeerLists,
  isRemoved: IsRemoved,
): PeerLists {
  const isNew = (device: PeerDevice) =>
    !numbers.deviceByKey(device.key ?? '') && !numbers.deviceByRef(device.ref ?? '');
  const asRemoved = (device: PeerDevice) =>
    device.key && isNew(device) && isRemoved(device.key)
      ? { ...device, removedAt: device.removedAt ?? device.addedAt ?? 1 }
      : device;
  if (ceoDevice(numbers, key)) return { users, devices: devices.map(asRemoved) };

  const sender = liveDevice(numbers, key);
  const listed = devices.find((device) => device.key === key);
  const ownerOf = ({ user }: PeerDevice) => users.find(({ n }) => n === user)?.ref;
  const ownRef = sender && numbers.user(sender.user)?.ref;
  const added: PeerDevice[] = [];
  const known = devices.filter((device) => {
    const here = numbers.deviceByRef(device.ref ?? '') ?? numbers.deviceByKey(device.key ?? '');
    if (here) return here.ref === device.ref || numbers.user(here.user)?.ref === ownerOf(device);
    const isOwn = sender !== undefined && ownRef !== undefined && ownerOf(device) === ownRef;
    if (isOwn && hasRoom(numbers, sender.user, added.length)) added.push({ ...device, addedBy: listed?.n });
    return false;
  });
  // Of two who claim a number the elder keeps it, and nobody whom a member brings in is older than that member's own entry.
  const since = (sender && numbers.user(sender.user)?.addedAt) ?? 0;
  const notBefore = <Entry extends { addedAt?: number }>(entry: Entry) => ({
    ...entry,
    addedAt: Math.max(entry.addedAt ?? 0, since),
  });
  const asMember = users.map((user) => notBefore({ ...user, role: 'member' as const }));
  return { users: asMember, devices: [...known, ...added].map((device) => notBefore(asRemoved(device))) };
}
