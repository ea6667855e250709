import { humanId } from '../../../common/ids.ts';
import { isLinkablePhone } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';
import { colleagueOfToken, liveTokenOf } from '../../storage/devices/token-rows.ts';
import { isActivePerson } from '../../storage/people-store.ts';
import { phoneScope } from '../phones/phone-scope.ts';

type Needs = Pick<Services, 'db' | 'clock' | 'numbers' | 'pcs' | 'people' | 'devices'>;

/** Who reads what is shown on a phone or browser: the owner's id, or a member's. Nothing once its access has ended. */
export function readerAt(services: Needs, deviceId: string): string | undefined {
  const { db, clock, pcs } = services;
  const device = pcs.store.get(deviceId);
  if (isLinkablePhone(device)) {
    const scope = phoneScope(services, deviceId);
    return scope?.kind === 'person' ? scope.personId : scope && humanId;
  }
  if (!device || device.status === 'revoked' || device.revokedAt !== undefined) return undefined;
  const token = liveTokenOf(db, deviceId, clock.now());
  if (token?.kind === 'device') return humanId;
  const personId = token && colleagueOfToken(token);
  return personId && isActivePerson(db, personId) ? personId : undefined;
}
