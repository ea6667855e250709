import { humanId, isHumanId, ownerEntryId } from '../../../common/ids.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { placeOfCalendar } from '../../org/people/place-of-calendar.ts';
import type { Services } from '../../services.ts';

const prefix = 'room:';
const maxSlug = 60;
const maxMembers = 12;
const addressForm = /^[^\s@<>,;:()"]+@[^\s@<>,;:()"]+\.[^\s@<>,;:()".]{2,}$/;

/** Whose calendar a request means, and where it is. */
export type CalendarTarget = { who: string; name: string } & (
  | { where: 'here'; ownerId: string; room?: true }
  | { where: 'address'; address: string }
  | { where: 'linked'; deviceId: string; pc: string; online: boolean }
  | { where: 'none'; reason: string }
);

export function calendarWho(services: Services, who: string, nameOf: (memberId: string) => string): CalendarTarget {
  // Each PC keeps that of its own person as "human", whatever the company's records call them.
  if (who === services.pcs.person()) return { who, name: nameOf(who), where: 'here', ownerId: humanId };
  const address = emailAddressOf(who);
  if (address) return { who: address, name: address, where: 'address', address };
  if (/^\s*room:/i.test(who)) return roomTarget(services, who);
  if (!isHumanId(who)) {
    const reason = `${who} is no person or room (people.list shows the ids).`;
    return { who, name: who, where: 'none', reason };
  }
  const name = nameOf(who);
  return personTarget(services, who, name === ownerEntryId ? "The company's owner" : name);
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

/** Calendars hold it, so it never changes. "Meeting Room 2" and "room:meeting-room-2" are both "room:meeting-room-2"; nothing without a letter or digit. */
export function roomIdOf(name: string): string | undefined {
  const slug = name
    .trim()
    .replace(/^room:/i, '')
    .toLowerCase()
    .replaceAll('ß', 'ss')
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxSlug);
  return slug ? prefix + slug : undefined;
}

export function isRoomId(id: string): boolean {
  return /^room:[a-z0-9-]{1,60}$/.test(id);
}

/** The names of a request, each once; or why they are none. */
export function readWhoList(value: unknown): string[] | string {
  const names: unknown[] = Array.isArray(value) ? value : [value];
  const isName = (name: unknown): name is string => typeof name === 'string' && name.trim() !== '';
  if (names.length === 0 || !names.every(isName)) {
    return `Give who as "human", a colleague's id (per_…), "owner", a room (room:…) or an outside person's e-mail address, or a list of them.`;
  }
  if (names.length > maxMembers) return `At most ${maxMembers} members at once.`;
  return [...new Set(names.map((name) => name.trim()))];
}

/** Trimmed and in lower case; nothing for a text that is no address. */
export function emailAddressOf(text: string): string | undefined {
  const address = text.trim().toLowerCase();
  return address.length <= entryLimits.address && addressForm.test(address) ? address : undefined;
}
