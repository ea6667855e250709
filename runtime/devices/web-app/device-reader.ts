import { humanId } from '../../../common/ids.ts';
import type { Device } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';
import { hasLiveToken } from '../../storage/devices/token-rows.ts';
import { liveDevice } from '../company/company-rights.ts';
import { relationOf } from '../company/relations.ts';

type Needs = Pick<Services, 'numbers' | 'pcs' | 'people'>;

/** Whose phone or browser it is: the owner's id, or a member's. Nothing for one that has no business with this PC. */
export function personAt({ numbers, pcs, people }: Needs, device: Device): string | undefined {
  if (device.status === 'revoked' || device.revokedAt !== undefined) return undefined;
  const personId = device.publicKey
    ? personOfKey(numbers, device.publicKey)
    : (pcs.store.personOf(device.id) ?? humanId);
  if (!personId || personId === humanId) return personId;
  const person = people.get(personId);
  return person && person.status !== 'revoked' ? (person.owner ? humanId : person.id) : undefined;
}

/** Who may read what is shown on the device now. */
export function readerAt(services: Needs & Pick<Services, 'db' | 'clock'>, deviceId: string): string | undefined {
  const device = services.pcs.store.get(deviceId);
  const personId = device && personAt(services, device);
  if (!personId || device.publicKey) return personId;
  const kind = personId === humanId ? 'device' : 'person';
  return hasLiveToken(services.db, kind, deviceId, services.clock.now()) ? personId : undefined;
}

/** The company's lists say it: its user may have got another place since the device was added. */
function personOfKey(numbers: Services['numbers'], key: string): string | undefined {
  const [self, device] = [numbers.self(), liveDevice(numbers, key)];
  const relation = self && device && relationOf(numbers, self.user, device.user);
  return relation && !relation.joinedAs ? (relation.personId ?? humanId) : undefined;
}
