import { humanId } from '../../../common/ids.ts';
import { type Device, isLinkablePhone } from '../../../common/records/device.ts';
import type { ColleagueScope, DeviceScope } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { seatOf } from '../../sync/members/seat.ts';
import { relationTo } from '../company/relations.ts';

type Needs = Pick<Services, 'db' | 'pcs' | 'numbers' | 'people' | 'devices'>;

/** The phones with the app that agents here may use, linked now or not: those of the person who is "human" on this PC. */
export function phonesForAgents(services: Needs): Device[] {
  return services.pcs.phonesOf(humanId).filter(({ id }) => phoneScope(services, id)?.kind === 'device');
}

/** As whom a phone calls over its link. Nothing for one that may not link, or not any more. */
export function phoneScope(
  { db, pcs, numbers, people, devices }: Needs,
  deviceId: string,
): DeviceScope | ColleagueScope | undefined {
  const phone = pcs.store.get(deviceId);
  if (!isLinkablePhone(phone) || devices.hooks.company?.isRemoved(phone.publicKey)) return undefined;
  const personId = callsAs({ db, pcs, numbers }, phone);
  if (personId === undefined) return undefined;
  const person = personId ? people.get(personId) : undefined;
  if (personId && (!person || person.status === 'revoked')) return undefined;
  if (!person || person.owner) return { kind: 'device', deviceId, secure: true };
  return { kind: 'person', personId, deviceId, secure: true, role: person.role };
}

/** Empty for a phone whose person leads here; nothing when the phone has no place at this PC. */
function callsAs(
  { db, pcs, numbers }: Pick<Services, 'db' | 'pcs' | 'numbers'>,
  phone: { publicKey: string },
): string | undefined {
  const [self, listed] = [numbers.self(), numbers.deviceByKey(phone.publicKey)];
  if (!self || !listed) return undefined;
  const user = numbers.user(listed.user);
  if (listed.removedAt !== undefined || user?.kind !== 'human' || user.status === 'removed') return undefined;
  // A partner's phone at their own PC: there "device" means the owner's.
  if (listed.user === self.user && pcs.person() !== humanId) return pcs.person();
  const { joinedAs, personId = '' } = relationTo(numbers, listed);
  // On a PC that joined as a member's, "human" is that member, also once they lead.
  const isForeign = personId === humanId && seatOf(db, self.device)?.personId !== undefined;
  return joinedAs || isForeign ? undefined : personId;
}
