import type { Device, DeviceKind } from '../../../common/records/device.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import type { Services } from '../../services.ts';
import { peerAddresses } from '../mesh/device-info.ts';
import { isCeo, isOnesOwn, type Lists } from './company-rights.ts';

type Relation = Pick<Device, 'personId' | 'joinedAs'>;

/**
 * How the device of another user stands to this one. The PCs of all CEOs are the company's, but on a phone or browser a
 * CEO is a person of their own, who neither reads nor says what is the owner's.
 */
export function relationOf(
  numbers: Pick<Numbers, 'user'>,
  mine: number,
  theirs: number,
  kind: DeviceKind = 'pc',
): Relation {
  const [me, other] = [numbers.user(mine), numbers.user(theirs)];
  if (mine === theirs || (kind === 'pc' && isCeo(me) && isCeo(other))) return {};
  if (isCeo(me)) return other ? { personId: other.ref } : { joinedAs: 'colleague' };
  return { joinedAs: isCeo(other) ? 'employee' : 'colleague' };
}

/** How a listed device stands to this one. One that is said to be this member's, but is not, is a colleague's. */
export function relationTo(numbers: Lists, device: DeviceEntry): Relation {
  const mine = numbers.self()?.user ?? 0;
  if (mine === device.user && !isOnesOwn(numbers, device)) return { joinedAs: 'colleague' };
  return relationOf(numbers, mine, device.user, device.kind === 'web' ? 'browser' : device.kind);
}

interface CameIn {
  key: string;
  addresses?: unknown;
}

/** Writes down how devices stand to this one that came in by their public keys. */
export function settleDeviceRows(
  services: Pick<Services, 'pcs' | 'numbers' | 'log'>,
  entries: readonly CameIn[],
): void {
  for (const id of writeDeviceRows(services, entries)) services.pcs.emit(id);
}

/** The same untold. Gives the ids of the devices. All is read before anything is written: there may be hundreds. */
export function writeDeviceRows(
  { pcs, numbers, log }: Pick<Services, 'pcs' | 'numbers' | 'log'>,
  entries: readonly CameIn[],
): string[] {
  if (!numbers.self()) return [];
  const notSettled = 'a device row from another device was not settled here';
  const settled = entries.flatMap(({ key, addresses }) => {
    const read = () => {
      const entry = numbers.deviceByKey(key);
      const device = entry && pcs.store.get(entry.ref);
      if (!device || device.self) return [];
      const known = device.kind === 'pc' ? peerAddresses([peerAddresses(addresses), device.addresses].flat()) : [];
      const relation = relationTo(numbers, entry);
      return { ...device, personId: undefined, joinedAs: undefined, ...relation, addresses: known };
    };
    return guarded(log, notSettled, read) ?? [];
  });
  return settled.flatMap((device) => guarded(log, notSettled, () => pcs.store.upsert(device).id) ?? []);
}

/** The same for all, once somebody's place in the company has changed. */
export function settleDeviceRelations({ pcs, numbers }: Pick<Services, 'pcs' | 'numbers'>): void {
  if (!numbers.self()) return;
  for (const device of pcs.linked()) {
    const entry = numbers.deviceByRef(device.id);
    if (!entry || !numbers.user(entry.user)) continue;
    const { personId, joinedAs } = relationTo(numbers, entry);
    if (device.personId === personId && device.joinedAs === joinedAs) continue;
    pcs.store.upsert({ ...device, personId, joinedAs });
    pcs.emit(device.id);
  }
}
