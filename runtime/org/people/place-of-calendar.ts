import { linkRole } from '../../../common/devices/link-role.ts';
import { humanId, isPersonId, ownerEntryId } from '../../../common/ids.ts';
import type { Services } from '../../services.ts';

export type CalendarPlace =
  { where: 'here' | 'none' } | { where: 'linked'; deviceId: string; pc: string; online: boolean };

/** Where the calendar of somebody in the organisation is: on a linked PC of theirs, else here, if anywhere. */
export function placeOfCalendar({ pcs, devices, calendar }: Services, personId: string): CalendarPlace {
  const own = pcs.person();
  if (personId === own) return { where: 'here' };
  const isOwner = personId === ownerEntryId;
  const theirs =
    isOwner && own === humanId
      ? pcs.linked().filter((pc) => linkRole(pc) === 'employer')
      : pcs.of(isOwner ? humanId : personId);
  const linked = theirs.map(({ id, name: pc }) => ({ deviceId: id, pc, online: devices.isOnline(id) }));
  const pc = linked.find(({ online }) => online) ?? linked[0];
  if (pc) return { where: 'linked', ...pc };
  return { where: isPersonId(personId) && calendar.repo.owns(personId) ? 'here' : 'none' };
}
