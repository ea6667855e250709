import type { DeviceEntry, NumbersLists, UserEntry } from '../../../common/records/numbers.ts';

type Lacking<Entry, Key extends keyof Entry> = Omit<Entry, Key> & Partial<Pick<Entry, Key>>;

export type PeerUser = Lacking<UserEntry, 'addedAt'>;
export type PeerDevice = Lacking<DeviceEntry, 'addedAt' | 'key' | 'ref'>;

export interface PeerLists {
  users: PeerUser[];
  devices: PeerDevice[];
}

export function completeUser(user: PeerUser): UserEntry {
  return { ...user, addedAt: user.addedAt ?? 0 };
}

export function completeDevice(device: PeerDevice): DeviceEntry {
  return { ...device, key: device.key ?? '', ref: device.ref ?? '', addedAt: device.addedAt ?? 0 };
}

/** Leaves out devices that nothing identifies. */
export function completeLists({ users, devices }: PeerLists): NumbersLists {
  return { users: users.map(completeUser), devices: devices.map(completeDevice).filter(({ key, ref }) => key || ref) };
}
