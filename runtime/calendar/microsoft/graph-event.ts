import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import {
  entryLimits,
  type MeetingFacts,
  type MeetingStanding,
  type TimeSpan,
} from '../../../common/records/calendar-entry.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { escapeHtml } from '../../../common/text/escape.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import { allDayDates } from '../all-day-dates.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { shownLink, someFacts, unusualMark } from '../ics/meeting-facts.ts';
import { changedPlace, findMeetingLink, joinLinkOf, placeOnlineLink } from '../ics/meeting-links.ts';
import type { MeetingChange, MeetingInput, MeetingTime, OnlineMeeting } from '../meetings/meeting.ts';

const standings: Record<string, MeetingStanding> = {
  accepted: 'accepted',
  tentativelyAccepted: 'tentative',
  declined: 'declined',
};

/** By what other people see of the time. */
export const takesTime: Record<string, boolean> = {
  busy: true,
  tentative: true,
  oof: true,
  free: false,
  workingElsewhere: false,
};

const maxPlace = 255;

interface GraphTime {
  dateTime?: string;
  timeZone?: string;
}

interface GraphAttendee {
  emailAddress?: { address?: string; name?: string };
  type?: string;
}

/** An event of Outlook, as far as it is read here. */
export interface GraphEvent {
  id?: string;
  '@odata.etag'?: string;
  subject?: string;
  /** The beginning of the body. */
  bodyPreview?: string;
  body?: { contentType?: string; content?: string };
  start?: GraphTime;
  end?: GraphTime;
  isAllDay?: boolean;
  showAs?: string;
  /** Of an occurrence. */
  seriesMasterId?: string | null;
  isCancelled?: boolean;
  location?: { displayName?: string };
  isOnlineMeeting?: boolean;
  onlineMeeting?: { joinUrl?: string } | null;
  onlineMeetingUrl?: string | null;
  organizer?: GraphAttendee;
  attendees?: GraphAttendee[];
  responseStatus?: { response?: string };
  isOrganizer?: boolean;
}

export const graphEventFields =
  'id,subject,bodyPreview,start,end,isAllDay,showAs,isCancelled,location,isOnlineMeeting,onlineMeeting,onlineMeetingUrl,organizer,attendees,responseStatus,isOrganizer,seriesMasterId';

/** Without a zone it is UTC, as every request asks. Nothing for what is no time. */
export function graphTime(time: GraphTime | undefined): number | undefined {
  const text = (time?.dateTime ?? '').replace(/(\.\d{3})\d+/, '$1');
  const at = Date.parse(/(z|[+-]\d\d:?\d\d)$/i.test(text) ? text : `${text}Z`);
  return Number.isNaN(at) ? undefined : at;
}

function graphDate(time: GraphTime | undefined): string | undefined {
  return /^\d{4}-\d\d-\d\d/.exec(time?.dateTime ?? '')?.[0];
}

/** "2025-03-14T08:30:00", in UTC. */
export function graphDateTime(at: number): string {
  return new Date(at).toISOString().slice(0, 19);
}

/** Nothing for what was cancelled, and for invitations that the person declined. */
export function graphEntry(event: GraphEvent, zone: string): ProviderEntry | undefined {
  const { id, subject, bodyPreview, isOrganizer, responseStatus, isAllDay } = event;
  const isDeclined = !isOrganizer && responseStatus?.response === 'declined';
  const time = isAllDay ? wholeDays(event, zone) : timeSpan(event);
  if (!id || event.isCancelled || isDeclined || !time) return undefined;
  return dropUndefined<ProviderEntry>({
    externalId: id,
    ...time,
    title: cutText(subject?.trim() ?? '', entryLimits.title) || undefined,
    notes: cutText(bodyPreview?.trim() ?? '', entryLimits.notes) || undefined,
    allDay: isAllDay || undefined,
    etag: event['@odata.etag'] || undefined,
    meeting: graphMeetingFacts(event),
  });
}

function wholeDays({ start, end }: GraphEvent, zone: string): TimeSpan | undefined {
  const [first, last = ''] = [graphDate(start), graphDate(end)];
  if (!first) return undefined;
  return {
    startAt: localInstant(first, 0, zone),
    endAt: localInstant(last > first ? last : addDays(first, 1), 0, zone),
  };
}

function timeSpan({ start, end }: GraphEvent): TimeSpan | undefined {
  const [startAt, endAt = 0] = [graphTime(start), graphTime(end)];
  return startAt === undefined ? undefined : { startAt, endAt: Math.max(startAt, endAt) };
}

function graphMeetingFacts(event: GraphEvent): MeetingFacts | undefined {
  const { organizer, attendees = [] } = event;
  const location = event.location?.displayName?.trim();
  const { address, name } = organizer?.emailAddress ?? {};
  const invited = attendees.map(({ emailAddress }) =>
    firstChars(emailAddress?.address?.trim() ?? '', entryLimits.address),
  );
  return someFacts({
    location: cutText(location ?? '', entryLimits.location) || undefined,
    joinUrl: graphJoinLink(event) ?? shownLink(findMeetingLink(location) ?? findMeetingLink(event.bodyPreview)),
    organizer: cutText((address || name)?.trim() ?? '', entryLimits.organizer) || undefined,
    attendees: invited.filter(Boolean).slice(0, entryLimits.attendees),
    response: standingOf(event),
    takesTime: unusualMark(takesTime[event.showAs ?? ''], event.isAllDay === true),
  });
}

function standingOf({ isOrganizer, responseStatus }: GraphEvent): MeetingStanding | undefined {
  if (isOrganizer) return 'organizer';
  return responseStatus?.response ? (standings[responseStatus.response] ?? 'invited') : undefined;
}

/** Of a meeting that the calendar itself made. */
function graphJoinLink({ onlineMeeting, onlineMeetingUrl }: GraphEvent): string | undefined {
  const link = (onlineMeeting?.joinUrl || onlineMeetingUrl || '').trim();
  return /^https:\/\//i.test(link) ? shownLink(link) : undefined;
}

interface Account {
  /** In which an all-day entry has its dates. */
  zone: string;
  /** What makes online meetings for its calendar. */
  meetingProvider?: string;
}

export function newEventFields(meeting: MeetingInput, account: Account): JsonObject {
  const { title, notes = '', location = '', attendees = [], online, ...time } = placeOnlineLink(meeting);
  const { startAt, endAt, allDay, ...others } = time;
  others satisfies NothingElse;
  return {
    subject: title,
    body: { contentType: 'text', content: notes },
    location: placeField(location),
    attendees: attendees.map(newAttendee),
    ...timeFields({ startAt, endAt, allDay }, account.zone),
    ...newOnlineMeeting(online, account),
  };
}

/** Only what the change names; lists are Outlook's own with the difference made in them. `html` is the description. */
export function changedEventFields(event: GraphEvent, change: MeetingChange, account: Account, html = ''): JsonObject {
  const { title, notes, time, location: _, online, invite, uninvite, ...others } = change;
  others satisfies NothingElse;
  const place = changedPlace(change, event.location?.displayName);
  return {
    subject: title,
    body: notes === undefined ? undefined : changedBody(notes, html),
    location: place === undefined ? undefined : placeField(place),
    attendees: changedAttendees(event, { invite, uninvite }),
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
