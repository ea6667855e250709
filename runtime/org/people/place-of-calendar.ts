import { linkRole } from '../../../common/devices/link-role.ts';
import { humanId, ownerEntryId } from '../../../common/ids.ts';
import type { Device } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';

export type CalendarPlace =
  { where: 'here' | 'none' } | { where: 'linked'; deviceId: string; pc: string; online: boolean };

/** Where the calendar of somebody in the organisation is: on a linked PC of theirs, else here, if anywhere. */
export function placeOfCalendar({ pcs, devices, calendar }: Services, personId: string): CalendarPlace {
  if (personId === humanId) return { where: 'here' };
  const isTheirs = (device: Device) =>
    personId === ownerEntryId ? linkRole(device) === 'employer' : device.personId === personId;
  const linked = pcs
    .linked()
    .filter(isTheirs)
    .map(({ id, name: pc }) => ({ deviceId: id, pc, online: devices.isOnline(id) }));
  const pc = linked.find(({ online }) => online) ?? linked[0];
  if (pc) return { where: 'linked', ...pc };
  return { where: calendar.repo.owns(personId) ? 'here' : 'none' };
}
