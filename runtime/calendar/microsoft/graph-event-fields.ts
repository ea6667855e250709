import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { escapeHtml } from '../../../common/text/escape.ts';
import { allDayDates } from '../all-day-dates.ts';
import { changedPlace, joinLinkOf, placeOnlineLink } from '../ics/meeting-links.ts';
import type { MeetingChange, MeetingInput, MeetingTime, OnlineMeeting } from '../meetings/meeting.ts';
import { graphJoinLink } from './graph-entry.ts';
import type { GraphAttendee, GraphEvent } from './graph-event.ts';
import { graphDateTime } from './graph-time.ts';

interface Account {
  /** In which an all-day entry has its dates. */
  zone: string;
  /** What makes online meetings for its calendar. */
  meetingProvider?: string;
}

const maxPlace = 255;

export function newEventFields(meeting: MeetingInput, account: Account): JsonObject {
  const { title, notes = '', location = '', attendees = [], online } = placeOnlineLink(meeting);
  return {
    subject: title,
    body: { contentType: 'text', content: notes },
    location: placeField(location),
    attendees: attendees.map(newAttendee),
    ...timeFields(meeting, account.zone),
    ...newOnlineMeeting(online, account),
  };
}

/** Only what the change names; lists are Outlook's own with the difference made in them. `html` is the description. */
export function changedEventFields(event: GraphEvent, change: MeetingChange, account: Account, html = ''): JsonObject {
  const { title, notes, time, online } = change;
  const place = changedPlace(change, event.location?.displayName);
  return {
    subject: title,
    body: notes === undefined ? undefined : changedBody(notes, html),
    location: place === undefined ? undefined : placeField(place),
    attendees: changedAttendees(event, change),
    ...(time && timeFields(time, account.zone)),
    ...(!graphJoinLink(event) && newOnlineMeeting(online, account)),
  };
}

function placeField(displayName: string): JsonObject {
  if (displayName.length > maxPlace) {
    throwBadRequest('The place is too long for Outlook with its join link; put the link into the notes.');
  }
  return { displayName };
}

function timeFields(time: MeetingTime, zone: string): JsonObject {
  const { startAt, endAt, allDay } = time;
  const [start, end] = allDay
    ? allDayDates(time, zone).map((date) => `${date}T00:00:00`)
    : [startAt, Math.max(startAt, endAt)].map(graphDateTime);
  return {
    isAllDay: allDay === true,
    start: { dateTime: start, timeZone: 'UTC' },
    end: { dateTime: end, timeZone: 'UTC' },
  };
}

function newOnlineMeeting(online: OnlineMeeting | undefined, { meetingProvider }: Account): JsonObject | undefined {
  if (!online || joinLinkOf(online)) return undefined;
  const isTeams = meetingProvider === 'teamsForBusiness';
  return { isOnlineMeeting: true, ...(isTeams && { onlineMeetingProvider: meetingProvider }) };
}

function newAttendee(address: string): GraphAttendee {
  return { emailAddress: { address }, type: 'required' };
}

function changedAttendees(
  { attendees = [] }: GraphEvent,
  { invite = [], uninvite = [] }: MeetingChange,
): GraphAttendee[] | undefined {
  if (invite.length + uninvite.length === 0) return undefined;
  const addressOf = ({ emailAddress }: GraphAttendee) => emailAddress?.address?.toLowerCase() ?? '';
  const listed = new Set(attendees.map(addressOf));
  const kept = attendees.filter((attendee) => !uninvite.includes(addressOf(attendee)));
  return [...kept, ...invite.filter((address) => !listed.has(address)).map(newAttendee)];
}

/**
 * Outlook ends an online meeting whose description loses the part on how to join. That part is the last, below a line
 * of underscores.
 */
function changedBody(notes: string, html: string): GraphEvent['body'] {
  const line = html.search(/_{20}/);
  const joinPart = line < 0 ? -1 : Math.max(html.lastIndexOf('<div', line), html.lastIndexOf('<p', line));
  if (joinPart < 0) return { contentType: 'text', content: notes };
  const escaped = escapeHtml(notes).replaceAll('\n', '<br>');
  return { contentType: 'html', content: `<div>${escaped}</div>${html.slice(joinPart)}` };
}
