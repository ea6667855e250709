import { randomUUID } from 'node:crypto';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { allDayDates } from '../all-day-dates.ts';
import { changedPlace, joinLinkOf, placeOnlineLink } from '../ics/meeting-links.ts';
import type { MeetingAnswer, MeetingChange, MeetingInput, MeetingTime, OnlineMeeting } from '../meetings/meeting.ts';
import { conferenceLink } from './google-entry.ts';
import type { GoogleAttendee, GoogleEvent } from './google-event.ts';

export function newEventFields(meeting: MeetingInput, zone: string): JsonObject {
  const { title, notes, location, attendees, online } = placeOnlineLink(meeting);
  return {
    summary: title,
    ...timeFields(meeting, zone),
    description: notes,
    location,
    attendees: attendees?.map((email) => ({ email })),
    ...newConference(online),
  };
}

/** Only what the change names. Null clears, and lists are Google's own with the difference made in them. */
export function changedEventFields(event: GoogleEvent, change: MeetingChange, zone: string): JsonObject {
  const { title, notes, time, online, invite = [], uninvite = [] } = change;
  const isPeopleChange = invite.length > 0 || uninvite.length > 0;
  return {
    summary: title,
    description: notes,
    location: changedPlace(change, event.location),
    ...(time && changedTimes(time, zone)),
    attendees: isPeopleChange ? changedAttendees(event, invite, uninvite) : undefined,
    // A link from elsewhere takes the place of the one that Google made.
    ...(joinLinkOf(online)
      ? conferenceLink(event) && { conferenceData: null }
      : !conferenceLink(event) && newConference(online)),
  };
}

/** The list with the person's own answer in it. */
export function answeredFields(
  { attendees = [], attendeesOmitted }: GoogleEvent,
  responseStatus: MeetingAnswer,
  comment?: string,
): JsonObject {
  if (!attendees.some(({ self }) => self)) throwBadRequest('This entry is no invitation to the person.');
  const answer = { responseStatus, ...(comment && { comment }) };
  return {
    attendees: attendees.map((attendee) => (attendee.self ? { ...attendee, ...answer } : attendee)),
    attendeesOmitted,
  };
}

function timeFields(time: MeetingTime, zone: string) {
  const { startAt, endAt, allDay } = time;
  if (!allDay) {
    const timeOf = (at: number) => ({ dateTime: new Date(at).toISOString() });
    return { start: timeOf(startAt), end: timeOf(Math.max(startAt, endAt)) };
  }
  const [first, end] = allDayDates(time, zone);
  return { start: { date: first }, end: { date: end } };
}

/** A date and a time exclude each other, and Google keeps what it is not told to clear. */
function changedTimes(time: MeetingTime, zone: string): JsonObject {
  const { start, end } = timeFields(time, zone);
  const cleared = time.allDay ? { dateTime: null, timeZone: null } : { date: null };
  return { start: { ...cleared, ...start }, end: { ...cleared, ...end } };
}

function newConference(online: OnlineMeeting | undefined): JsonObject | undefined {
  if (!online || joinLinkOf(online)) return undefined;
  const conferenceSolutionKey = { type: 'hangoutsMeet' };
  return { conferenceData: { createRequest: { requestId: randomUUID(), conferenceSolutionKey } } };
}

function changedAttendees(
  { attendees = [], attendeesOmitted }: GoogleEvent,
  invite: readonly string[],
  uninvite: readonly string[],
): GoogleAttendee[] {
  if (attendeesOmitted) {
    throwBadRequest('This entry has more guests than Google Calendar tells; change them in the calendar app.');
  }
  const addressOf = ({ email = '' }: GoogleAttendee) => email.toLowerCase();
  const listed = new Set(attendees.map(addressOf));
  const kept = attendees.filter((attendee) => !uninvite.includes(addressOf(attendee)));
  return [...kept, ...invite.filter((email) => !listed.has(email)).map((email) => ({ email }))];
}
