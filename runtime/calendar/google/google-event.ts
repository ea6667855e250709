import { randomUUID } from 'node:crypto';
import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { entryLimits, type MeetingFacts, type MeetingStanding } from '../../../common/records/calendar-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { decodeEntities } from '../../../common/text/html-entities.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import { allDayDates } from '../all-day-dates.ts';
import type { BlockEvent } from '../blocks/block-event.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { isShownAddress, shownLink, someFacts, unusualMark } from '../ics/meeting-facts.ts';
import { changedPlace, findMeetingLink, joinLinkOf, placeOnlineLink } from '../ics/meeting-links.ts';
import type { MeetingAnswer, MeetingChange, MeetingInput, MeetingTime, OnlineMeeting } from '../meetings/meeting.ts';

const standings: Record<string, MeetingStanding> = {
  needsAction: 'invited',
  accepted: 'accepted',
  tentative: 'tentative',
  declined: 'declined',
};
/** Longer texts are cut before they are read, since no more of them is shown. */
const maxHtml = 20_000;

interface GoogleAttendee {
  email?: string;
  self?: boolean;
  responseStatus?: string;
  comment?: string;
}

/** An event of Google Calendar, as far as it is read here. Whatever else it holds stays with Google. */
export interface GoogleEvent extends BlockEvent {
  etag?: string;
  /** HTML. */
  description?: string;
  location?: string;
  hangoutLink?: string;
  conferenceData?: { entryPoints?: { entryPointType?: string; uri?: string }[] };
  organizer?: { email?: string; self?: boolean };
  creator?: { self?: boolean };
  attendees?: GoogleAttendee[];
  /** Of an occurrence: its series. */
  recurringEventId?: string;
  /** The list of attendees is longer than what was sent. */
  attendeesOmitted?: boolean;
}

/** Nothing for what is no appointment of the person: deleted, declined, or a copy of their own entry. */
export function googleEntry(event: GoogleEvent, zone: string): ProviderEntry | undefined {
  const { id, status, summary, location, description, start, end, etag } = event;
  const { pcId, eventId } = event.extendedProperties?.private ?? {};
  const startAt = instantOf(start, zone);
  const isOwnCopy = pcId && eventId;
  const isDeclined = event.attendees?.some(({ self, responseStatus }) => self && responseStatus === 'declined');
  if (!id || status === 'cancelled' || isOwnCopy || isDeclined || startAt === undefined) return undefined;
  const date = dateOf(start);
  const shortest = date ? localInstant(addDays(date, 1), 0, zone) : startAt;
  const notes = [location?.trim(), htmlToText(description)].filter(Boolean).join('\n\n');
  return dropUndefined<ProviderEntry>({
    externalId: id,
    startAt,
    endAt: Math.max(shortest, instantOf(end, zone) ?? 0),
    title: cutText(summary?.trim() ?? '', entryLimits.title) || undefined,
    notes: cutText(notes, entryLimits.notes) || undefined,
    ...(date ? { allDay: true } : { tz: start?.timeZone || undefined }),
    etag: etag || undefined,
    meeting: googleMeetingFacts(event),
  });
}

function instantOf(time: GoogleEvent['start'], zone: string): number | undefined {
  const date = dateOf(time);
  const at = date ? localInstant(date, 0, zone) : Date.parse(time?.dateTime ?? '');
  return Number.isNaN(at) ? undefined : at;
}

function dateOf(time: GoogleEvent['start']): string | undefined {
  return /^\d{4}-\d\d-\d\d$/.exec(time?.date ?? '')?.[0];
}

function googleMeetingFacts(event: GoogleEvent): MeetingFacts | undefined {
  const location = event.location?.trim();
  const attendees = (event.attendees ?? []).map(({ email }) => email?.trim() ?? '').filter(isShownAddress);
  return someFacts({
    location: (location && cutText(location, entryLimits.location)) || undefined,
    joinUrl: shownLink(
      conferenceLink(event) ?? findMeetingLink(location) ?? findMeetingLink(htmlToText(event.description)),
    ),
    organizer: cutText(event.organizer?.email?.trim() ?? '', entryLimits.organizer) || undefined,
    attendees: attendees.slice(0, entryLimits.attendees),
    response: standingOf(event),
    takesTime: unusualMark(event.transparency !== 'transparent', dateOf(event.start) !== undefined),
  });
}

/** Of a meeting that the calendar itself made. */
function conferenceLink({ hangoutLink, conferenceData }: GoogleEvent): string | undefined {
  const videos = (conferenceData?.entryPoints ?? []).filter(({ entryPointType }) => entryPointType === 'video');
  return [hangoutLink, ...videos.map(({ uri }) => uri)].find((link) => link?.startsWith('https://'));
}

function standingOf({ organizer, creator, attendees = [] }: GoogleEvent): MeetingStanding | undefined {
  if (organizer?.self) return 'organizer';
  const own = attendees.find(({ self }) => self);
  if (own) return standings[own.responseStatus ?? ''];
  return attendees.length === 0 && creator?.self ? 'organizer' : undefined;
}

/** The text of a description, with its line breaks. */
function htmlToText(html = ''): string {
  const text = html
    .slice(0, maxHtml)
    .replace(/<br ?\/?>|<\/(p|div|li)>/gi, '\n')
    .replace(/<[^<>]*>/g, '');
  return decodeEntities(text)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

export function newEventFields(meeting: MeetingInput, zone: string): JsonObject {
  const { title, notes, location, attendees, online, startAt, endAt, allDay, ...others } = placeOnlineLink(meeting);
  others satisfies NothingElse;
  return {
    summary: title,
    ...timeFields({ startAt, endAt, allDay }, zone),
    description: notes,
    location,
    attendees: attendees?.map((email) => ({ email })),
    ...newConference(online),
  };
}

/** Only what the change names. Null clears, and lists are Google's own with the difference made in them. */
export function changedEventFields(event: GoogleEvent, change: MeetingChange, zone: string): JsonObject {
  const { title, notes, time, location: _, online, invite = [], uninvite = [], ...others } = change;
  others satisfies NothingElse;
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
