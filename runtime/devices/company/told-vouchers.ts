import type { DeviceEntry } from '../../../common/records/numbers.ts';
import type { PeerDevice, PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import { ceoDevice, isCeo, isIn, isOnesOwn, type Lists, restsOn } from './company-rights.ts';

/**
 * On whose word a device is in that a CEO's PC tells of. That PC may name another than itself, so that what it lets in outlasts
 * it, or passes for a member's own. So a device that is new here is in on the teller's word, unless it is said to be in through
 * somebody with less of a say; and nobody takes back their own word, but to say that it has ended. Where the yes was given at
 * another PC than the one that was asked, each of the two goes on naming the other: a stolen one would say the same.
 */
export function toldVoucher(
  numbers: Lists,
  teller: DeviceEntry,
  { user, addedBy: given }: Pick<DeviceEntry, 'user' | 'addedBy'>,
  known: DeviceEntry | undefined,
): number | undefined {
  // Whom it has let in itself, this PC knows.
  const named = given === undefined || given === numbers.self()?.device ? undefined : numbers.device(given);
  const isOthers = named && named.n !== teller.n && isOnesOwn(numbers, named) && !isOnesOwn(numbers, teller);
  const told = isOthers ? undefined : named;
  if (!known || !isIn(numbers, known)) {
    const isMembers = told?.user === user && !isCeo(numbers.user(user));
    return told && (isMembers || restsOn(numbers, told, teller.n)) ? told.n : teller.n;
  }
  const { addedBy } = known;
  if (addedBy === numbers.self()?.device) return addedBy;
  if (!told || addedBy === undefined) return addedBy;
  if (teller.n === addedBy) return isIn(numbers, told) ? addedBy : told.n;
  return restsOn(numbers, teller, addedBy) || !isIn(numbers, told) ? addedBy : told.n;
}

/**
 * After lists were exchanged with that PC. `isNew`: the device came with them, and all have yet to hear of it. Gives the PCs that
 * are said to have let in one of those, and are not taken for it yet: they know.
 */
export function settleToldVouchers(
  numbers: Numbers,
  key: string,
  { devices }: PeerLists,
  isNew: (device: DeviceEntry) => boolean,
): Set<number> {
  const said = new Set<number>();
  const teller = ceoDevice(numbers, key);
  if (!teller) return said;
  const told = new Map(devices.map((device) => [nameOf(device), device.addedBy]));
  for (const device of numbers.devices()) {
    const isNews = isNew(device);
    if (!isNews && !told.has(nameOf(device))) continue;
    const given = isNews ? device : { user: device.user, addedBy: told.get(nameOf(device)) };
    const voucher = toldVoucher(numbers, teller, given, isNews ? undefined : device);
    if (voucher === device.addedBy) continue;
    if (isNews && device.addedBy !== undefined) said.add(device.addedBy);
    if (isNews) numbers.writeAddedBy(device.n, voucher);
    else numbers.setAddedBy([device.n], voucher);
  }
  return said;
}

/** Browsers that signed in on a PC itself have no key. */
function nameOf({ key, ref }: PeerDevice): string | undefined {
  return key || ref;
}
