import { dropUndefined } from '../../../common/columns.ts';
import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import { nextAfter, topOf } from '../../storage/numbers/next-number.ts';
import { isUnclaimed } from './ask-whose.ts';
import {
  ceoDevice,
  hasRoomForDevice,
  isCeo,
  isIn,
  isOnesOwn,
  liveDevice,
  maxDevicesOfMember,
} from './company-rights.ts';
import type { SignedDeviceRow } from './signed-formats.ts';
import { toldVoucher } from './told-vouchers.ts';

interface Admission extends Pick<SignedDeviceRow, 'device' | 'user'> {
  /** The key of the device on whose word it is in from now on. */
  voucher: string;
}

/**
 * The row as it may be taken in from the device that signed it, or nothing. Only PCs vouch, a member's for that member's
 * devices. A person is known by the id, for numbers may differ yet; where two claim one number the elder keeps it, so
 * nobody but a CEO says how old a newcomer is.
 */
export function rowWithinRights(
  numbers: Numbers,
  { device: { addedBy: _, ...device }, user, by }: SignedDeviceRow,
  now: number,
): Admission | undefined {
  const signer = liveDevice(numbers, by);
  if (signer?.kind !== 'pc' || by === device.key) return undefined;
  if (ceoDevice(numbers, by)) return { device, user, voucher: by };
  const owner = user ? numbers.userByRef(user.ref) : numbers.user(device.user);
  if (owner?.n !== signer.user || !(numbers.deviceByKey(device.key) || hasRoomForDevice(numbers, owner.n)))
    return undefined;
  // On a member's PC, only that member's own devices speak for the member.
  if (signer.user === numbers.self()?.user && !isOnesOwn(numbers, signer)) return undefined;
  const n = freeNumber(numbers.lists().devices, device.n);
  return { device: { ...device, n, addedAt: afterAll(numbers, now), user: owner.n }, voucher: by };
}

export type ListedEntry = { list: 'users'; entry: UserEntry } | { list: 'devices'; entry: DeviceEntry };

/**
 * An entry of the company's lists as it may be taken in from that device, or nothing. A CEO's PC speaks for everybody.
 * Any other device says how it is called itself, and a member's PC which devices of that member are new.
 */
export function entryWithinRights(
  numbers: Numbers,
  given: ListedEntry,
  { by, now }: { by: number; now: number },
): ListedEntry | undefined {
  const sender = numbers.device(by);
  if (!sender || !isIn(numbers, sender)) return undefined;
  const isCeos = sender.kind === 'pc' && isCeo(numbers.user(sender.user));
  if (given.list === 'users') return isCeos ? given : undefined;
  const { entry } = given;
  const known = numbers.deviceByKey(entry.key) ?? numbers.deviceByRef(entry.ref) ?? numbers.device(entry.n);
  if (isCeos) {
    const told = asSettled(numbers, entry);
    return { list: 'devices', entry: { ...told, addedBy: toldVoucher(numbers, sender, told, known) } };
  }
  // What others let in for that member comes from them, and stays on their word.
  const isItsWord = sender.kind === 'pc' && entry.user === sender.user && entry.addedBy === by;
  if (known) {
    const isItself = known.n === by && entry.n === by;
    if (isItself) return { list: 'devices', entry: { ...known, name: entry.name } };
    // On another PC of that member, which heard of the device from the company first.
    const isNewlyOwn =
      isItsWord && isOnesOwn(numbers, sender) && isUnclaimed(numbers, known) && known.key === entry.key;
    return isNewlyOwn ? { list: 'devices', entry: { ...known, addedBy: by } } : undefined;
  }
  const isNew = entry.key !== '' && entry.removedAt === undefined && hasRoomForDevice(numbers, sender.user);
  if (!isItsWord || !isNew || entry.n !== freeNumber(numbers.lists().devices, entry.n)) return undefined;
  return { list: 'devices', entry: { ...entry, addedAt: afterAll(numbers, now) } };
}

/**
 * Whose a PC is was settled as it came in: a stolen one would make the owner's a colleague's, which then removes nobody any
 * more. That it was removed itself, a PC hears by a signed removal.
 */
function asSettled(numbers: Numbers, entry: DeviceEntry): DeviceEntry {
  const known = numbers.device(entry.n);
  if (known?.kind !== 'pc') return entry;
  const { removedAt } = known.n === numbers.self()?.device ? known : entry;
  return dropUndefined<DeviceEntry>({ ...entry, user: known.user, removedAt });
}

/** The number that a member's PC gave, unless somebody has it here. One far away would use up all that are left. */
export function freeNumber(taken: readonly { n: number }[], wanted: number): number {
  const given = new Set(taken.map(({ n }) => n));
  const top = topOf(given);
  const isFree = wanted > 0 && wanted <= top + maxDevicesOfMember && !given.has(wanted);
  return isFree ? wanted : nextAfter(top, (n) => given.has(n));
}

/** Clocks differ: an entry may have been made later than it is now. */
function afterAll(numbers: Numbers, now: number): number {
  const { users, devices } = numbers.lists();
  return [...users, ...devices].reduce((latest, entry) => Math.max(latest, entry.addedAt + 1), now);
}
