import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { entryLimits, type MeetingFacts, type MeetingStanding } from '../../../common/records/calendar-entry.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { IcsEvent } from './ics-event.ts';
import { findMeetingLink, isMeetingLink } from './meeting-links.ts';

const standings: Record<string, MeetingStanding> = {
  ACCEPTED: 'accepted',
  TENTATIVE: 'tentative',
  DECLINED: 'declined',
};

/** `self` is the address of the account that the calendar belongs to. */
export function icsMeetingFacts(event: IcsEvent, self: string | undefined): MeetingFacts | undefined {
  const { location, organizer } = event;
  const attendees = new Set(event.attendees.map(({ address }) => address).filter(isShownAddress));
  return someFacts({
    location: location && firstChars(location, entryLimits.location),
    joinUrl: shownLink(joinUrlOf(event)),
    organizer: organizer && firstChars(organizer, entryLimits.organizer),
    attendees: [...attendees].slice(0, entryLimits.attendees),
    response: self ? standingOf(event, self) : undefined,
    takesTime: unusualMark(event.takesTime, event.start.allDay),
  });
}

/** Of an entry's own mark, what differs from the usual: a whole day takes no time, and every other entry does. */
export function unusualMark(takesTime: boolean | undefined, allDay: boolean): boolean | undefined {
  return takesTime === !allDay ? undefined : takesTime;
}

/** Nothing when no field says anything. What a calendar doesn't tell is said to be undefined; its `ref` comes later. */
export function someFacts(facts: EachField<Omit<MeetingFacts, 'ref'>>): MeetingFacts | undefined {
  const known = dropUndefined({ ...facts, attendees: facts.attendees?.length ? facts.attendees : undefined });
  return Object.keys(known).length > 0 ? known : undefined;
}

export function isShownAddress(address: string): boolean {
  return address.length > 0 && address.length <= entryLimits.address;
}

/** A longer link would be useless when it is cut. */
export function shownLink(link: string | undefined): string | undefined {
  return link && link.length <= entryLimits.joinUrl ? link : undefined;
}

function joinUrlOf({ conference, url, location, description }: IcsEvent): string | undefined {
  return (
    conference.find((link) => /^https:\/\//i.test(link)) ??
    (url && isMeetingLink(url) ? url : undefined) ??
    findMeetingLink(location) ??
    findMeetingLink(description)
  );
}

function standingOf({ organizer, attendees }: IcsEvent, self: string): MeetingStanding | undefined {
  if (organizer === self) return 'organizer';
  const attendee = attendees.find(({ address }) => address === self);
  return attendee && (standings[attendee.partstat] ?? 'invited');
}
