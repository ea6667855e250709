import { humanId, isPersonId, ownerEntryId } from '../../../common/ids.ts';
import { placeOfCalendar } from '../../org/people/place-of-calendar.ts';
import type { Services } from '../../services.ts';
import { emailAddressOf } from './email-address.ts';
import { roomIdOf } from './room-id.ts';

/** Whose calendar a request means, and where it is. */
export type CalendarTarget = { who: string; name: string } & (
  | { where: 'here'; ownerId: string; room?: true }
  | { where: 'address'; address: string }
  | { where: 'linked'; deviceId: string; pc: string; online: boolean }
  | { where: 'none'; reason: string }
);

export function calendarWho(services: Services, who: string, nameOf: (memberId: string) => string): CalendarTarget {
  if (who === humanId) return { who, name: nameOf(who), where: 'here', ownerId: humanId };
  const address = emailAddressOf(who);
  if (address) return { who: address, name: address, where: 'address', address };
  if (/^\s*room:/i.test(who)) return roomTarget(services, who);
  if (who !== ownerEntryId && !isPersonId(who)) {
    const reason = `${who} is no person or room (people.list shows the ids).`;
    return { who, name: who, where: 'none', reason };
  }
  return personTarget(services, who, who === ownerEntryId ? "The company's owner" : nameOf(who));
}

function roomTarget({ calendar }: Services, who: string): CalendarTarget {
  const id = roomIdOf(who) ?? who;
  const name = calendar.repo.roomNames().get(id);
  if (name !== undefined) return { who: id, name, where: 'here', ownerId: id, room: true };
  const reason = `No room ${id} here – calendar.connect add_ics with room connects one.`;
  return { who: id, name: id, where: 'none', reason };
}

/** Somebody's own PC knows more than what is kept here for them. */
function personTarget(services: Services, who: string, name: string): CalendarTarget {
  const place = placeOfCalendar(services, who);
  if (place.where === 'linked') return { who, name, ...place };
  if (place.where === 'here') return { who, name, where: 'here', ownerId: who };
  const reason = `${name} has no calendar I can reach from here (no linked PC of theirs, no calendar on this PC).`;
  return { who, name, where: 'none', reason };
}
