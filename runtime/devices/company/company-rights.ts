// Who may do what with the company's devices. Every door asks here: a linked device proves who it is, and nothing more.
import type { DeviceEntry, UserEntry } from '../../../common/records/numbers.ts';
import type { PersonRole } from '../../../common/records/person.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import type { SignedDeviceRow } from './signed-formats.ts';

export function liveDevice(numbers: Numbers, key: string): DeviceEntry | undefined {
  const device = numbers.deviceByKey(key);
  const user = device && numbers.user(device.user);
  return device?.removedAt === undefined && user && user.status !== 'removed' ? device : undefined;
}

export function ceoDevice(numbers: Numbers, key: string): DeviceEntry | undefined {
  const device = liveDevice(numbers, key);
  return device && isCeo(numbers.user(device.user)) ? device : undefined;
}

export function isCeo(user: UserEntry | undefined): boolean {
  return user?.role === 'ceo' && user.status !== 'removed';
}

/** Why the device may not add one for that user, or for a new person. */
export function mayAddDevice(numbers: Numbers, key: string, target: number | 'new'): string | undefined {
  const device = liveDevice(numbers, key);
  if (!device) return "This device is not in the company's devices list.";
  if (target === 'new' || target === device.user || ceoDevice(numbers, key)) return undefined;
  return 'Only a device of that person or of a CEO adds a device for an existing person.';
}

export function mayRemoveDevices(numbers: Numbers, key: string): string | undefined {
  return ceoDevice(numbers, key) ? undefined : 'Only a device of a CEO removes devices.';
}

export function mayChangeCompany(numbers: Numbers, key: string): string | undefined {
  return ceoDevice(numbers, key) ? undefined : 'Only a device of a CEO changes this.';
}

/** Only a CEO's device makes somebody a CEO; who comes in through another is a member. */
export function roleWithinRights(numbers: Numbers, key: string, role?: PersonRole): PersonRole | undefined {
  return ceoDevice(numbers, key) ? role : 'member';
}

/**
 * The row as it may be taken in from the device that signed it, or nothing. A member's device adds its own user's devices
 * and new members, whatever role it wrote down for them. A person is known by the id, for numbers may differ yet; where
 * two claim one number the elder keeps it, so nobody but a CEO says how old a newcomer is.
 */
export function rowWithinRights(numbers: Numbers, row: SignedDeviceRow, now: number): SignedDeviceRow | undefined {
  const { device, user, by } = row;
  const signer = liveDevice(numbers, by);
  if (!signer || by === device.key) return undefined;
  if (ceoDevice(numbers, by)) return row;
  const owner = user ? numbers.userOf(user.ref) : numbers.user(device.user);
  const addedAt = afterAll(numbers, now);
  const newcomer = { ...device, addedAt };
  if (owner) return owner.n === signer.user ? { device: { ...newcomer, user: owner.n }, by, sig: row.sig } : undefined;
  if (!user?.ref.startsWith('per_')) return undefined;
  return { ...row, device: newcomer, user: { ...user, kind: 'human', role: 'member', addedAt } };
}

/** Clocks differ: an entry may have been made later than it is now. */
function afterAll(numbers: Numbers, now: number): number {
  const { users, devices } = numbers.lists();
  return [...users, ...devices].reduce((latest, entry) => Math.max(latest, entry.addedAt + 1), now);
}
