import type { Device } from '../../../common/records/device.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Numbers } from '../../numbers/numbers.ts';
import type { Services } from '../../services.ts';
import { peerAddresses } from '../mesh/device-info.ts';
import { isCeo } from './company-rights.ts';

type Relation = Pick<Device, 'personId' | 'joinedAs'>;

/** How the device of another user stands to this one. */
export function relationOf(numbers: Numbers, mine: number, theirs: number): Relation {
  const [me, other] = [numbers.user(mine), numbers.user(theirs)];
  if (mine === theirs || (isCeo(me) && isCeo(other))) return {};
  if (isCeo(me)) return other ? { personId: other.ref } : { joinedAs: 'colleague' };
  return { joinedAs: isCeo(other) ? 'employee' : 'colleague' };
}

/** Writes down how devices stand to this one that came in by their public keys. */
export function settleDeviceRows(
  { pcs, numbers, log }: Pick<Services, 'pcs' | 'numbers' | 'log'>,
  entries: readonly { key: string; addresses?: unknown }[],
): void {
  const self = numbers.self();
  if (!self) return;
  for (const { key, addresses } of entries) {
    guarded(log, 'a device row from another device was not settled here', () => {
      const entry = numbers.deviceByKey(key);
      const device = entry && pcs.store.get(entry.ref);
      if (!device || device.self) return;
      const known = device.kind === 'pc' ? peerAddresses([peerAddresses(addresses), device.addresses].flat()) : [];
      const relation = relationOf(numbers, self.user, entry.user);
      pcs.store.upsert({ ...device, personId: undefined, joinedAs: undefined, ...relation, addresses: known });
      pcs.emit(device.id);
    });
  }
}

/** The same for all, once the lists of users and devices have changed. Gives how many rows did. */
export function settleDeviceRelations({ pcs, numbers }: Pick<Services, 'pcs' | 'numbers'>): number {
  const self = numbers.self();
  if (!self) return 0;
  const changed = numbers.devices({ withRemoved: true }).filter(({ n, ref, user }) => {
    const device = pcs.store.get(ref);
    if (!device || device.self || n === self.device || !numbers.user(user)) return false;
    const { personId, joinedAs } = relationOf(numbers, self.user, user);
    if (device.personId === personId && device.joinedAs === joinedAs) return false;
    pcs.store.upsert({ ...device, personId, joinedAs });
    pcs.emit(ref);
    return true;
  });
  return changed.length;
}
