import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { parseStamp } from '../../../common/stamps.ts';

type Identified<Entry> = Entry & { id: string };

interface Lists<User> {
  users: User[];
  devices: DeviceEntry[];
}

interface NumberedRef {
  n: number;
  ref: string;
}

/**
 * By ref, but a phone that is paired with two PCs has a ref of each: where the other list does not know its ref, it goes
 * by its key. Only the latest entry with a key does, and no removed one: else each two PCs would match others.
 */
export function identifyDevices(own: DeviceEntry[], other: DeviceEntry[]): Identified<DeviceEntry>[] {
  const known = new Set(other.map(({ ref }) => ref));
  const byKey = own.filter(({ key, ref, removedAt }) => key && removedAt === undefined && !known.has(ref));
  const latest = new Map(byKey.map((device) => [device.key, device]));
  return own.map((device) => {
    const { key, ref } = device;
    return { ...device, id: latest.get(key) === device ? `key:${key}` : `ref:${ref}` };
  });
}

/**
 * A user goes by its ref. But an agent's ref is a stamp, made of the very numbers that are being merged: "1.1.2"
 * may be two agents on two PCs, and one agent may have two refs. So a stamp goes by who its numbers stand for in
 * its own lists, or in the other side's where its own do not say.
 */
export function identifyUsers<User extends NumberedRef>(
  own: Lists<User>,
  other: Lists<NumberedRef>,
  standsFor: NumberedRef[] = [],
): Identified<User>[] {
  const refs = new Map([...other.users, ...own.users, ...standsFor].map(({ n, ref }) => [n, ref]));
  const listed = identifyDevices(own.devices, other.devices);
  // One that these lists have under another number is not whom they mean by that one.
  const others = identifyDevices(other.devices, own.devices).filter(({ id }) => !listed.some((one) => one.id === id));
  const devices = new Map([...others, ...listed].map(({ n, id }) => [n, id]));

  const identityOf = (ref: string, met: string[]): string => {
    const stamp = parseStamp(ref);
    if (!stamp || met.includes(ref)) return ref;
    const maker = identityOf(refs.get(stamp.user) ?? String(stamp.user), [...met, ref]);
    return `${maker} ${devices.get(stamp.device) ?? stamp.device} ${stamp.counter}`;
  };
  return own.users.map((user) => ({ ...user, id: identityOf(user.ref, []) }));
}

/** The entries of `theirs` that are not among `mine`, each once. */
export function newTo<Entry extends { id: string }>(mine: { id: string }[], theirs: Entry[]): Entry[] {
  const known = new Set(mine.map(({ id }) => id));
  return theirs.filter(({ id }) => !known.has(id) && known.add(id));
}
