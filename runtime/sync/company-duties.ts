import type { Services } from '../services.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';

/**
 * Whether this PC does what a company needs done once: ringing to-dos, placing work, the company picture.
 * Of the owner's PCs that see each other, the one with the lowest id does.
 */
export function keepsCompanyDuties({ db }: Pick<Services, 'db'>): boolean {
  const pcs = new DeviceStore(db).list({ kinds: ['pc'] });
  const ownId = pcs.find(({ self }) => self)?.id ?? '';
  // An "employee" link leads to the owner's PC, from a member's.
  const goesFirst = pcs.filter(
    (pc) => pc.joinedAs === 'employee' || (!pc.personId && pc.status === 'online' && pc.id < ownId),
  );
  return goesFirst.length === 0;
}
