import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { MeetingInput } from '../../meetings/meeting.ts';
import { utcStamp } from '../ics-time.ts';
import { attendeeLine, icsEscape, icsTimeLines, joinIcsLines } from './write-lines.ts';

export interface WriteContext {
  now: number;
  /** Decides the dates of an all-day entry. */
  zone: string;
  /** The account's own address. Without it, nobody can be invited. */
  self?: string;
}

/** The server sends the invitations, so there is no METHOD. */
export function newIcsObject(meeting: MeetingInput, uid: string, { now, zone, self }: WriteContext): string {
  // The join link stands in the place already: a server of this kind makes none.
  const { title, notes, location, attendees = [], online: _, startAt, endAt, allDay, ...others } = meeting;
  others satisfies NothingElse;
  const invited = self ? attendees.filter((address) => address !== self) : [];
  return joinIcsLines([
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Tamsel//Calendar//EN',
    'CALSCALE:GREGORIAN',
    'BEGIN:VEVENT',
    `UID:${uid}`,
    `DTSTAMP:${utcStamp(now)}`,
    ...icsTimeLines({ startAt, endAt, allDay }, zone),
    'SEQUENCE:0',
    `SUMMARY:${icsEscape(title)}`,
    ...(notes ? [`DESCRIPTION:${icsEscape(notes)}`] : []),
    ...(location ? [`LOCATION:${icsEscape(location)}`] : []),
    ...(invited.length > 0 ? [`ORGANIZER:mailto:${self}`, ...invited.map(attendeeLine)] : []),
    'END:VEVENT',
    'END:VCALENDAR',
  ]);
}
