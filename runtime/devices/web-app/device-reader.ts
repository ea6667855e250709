import { humanId } from '../../../common/ids.ts';
import type { Device } from '../../../common/records/device.ts';
import { isActivePerson } from '../../org/people/people-store.ts';
import type { Services } from '../../services.ts';
import { hasLiveToken } from '../../storage/devices/token-rows.ts';
import { phoneScope } from '../phones/phone-scope.ts';

type Needs = Pick<Services, 'db' | 'numbers' | 'pcs' | 'people' | 'devices'>;

/** Whose phone or browser it is: the owner's id, or a member's. Nothing for one that has no business with this PC. */
export function personAt(services: Needs, device: Device): string | undefined {
  if (device.publicKey) {
    const scope = phoneScope(services, device.id);
    return scope?.kind === 'person' ? scope.personId : scope && humanId;
  }
  if (device.status === 'revoked' || device.revokedAt !== undefined) return undefined;
  const personId = services.pcs.store.personOf(device.id) ?? humanId;
  return personId === humanId || isActivePerson(services.db, personId) ? personId : undefined;
}

/** Who may read what is shown on the device now. */
export function readerAt(services: Needs & Pick<Services, 'clock'>, deviceId: string): string | undefined {
  const device = services.pcs.store.get(deviceId);
  const personId = device && personAt(services, device);
  if (!personId || device.publicKey) return personId;
  const kind = personId === humanId ? 'device' : 'person';
  return hasLiveToken(services.db, kind, deviceId, services.clock.now()) ? personId : undefined;
}
