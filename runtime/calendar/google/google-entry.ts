import { dropUndefined } from '../../../common/columns.ts';
import { entryLimits, type MeetingFacts, type MeetingStanding } from '../../../common/records/calendar-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { decodeEntities } from '../../../common/text/html-entities.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { isShownAddress, shownLink, someFacts, unusualMark } from '../ics/meeting-facts.ts';
import { findMeetingLink } from '../ics/meeting-links.ts';
import type { GoogleEvent } from './google-event.ts';

const standings: Record<string, MeetingStanding> = {
  needsAction: 'invited',
  accepted: 'accepted',
  tentative: 'tentative',
  declined: 'declined',
};
/** Longer texts are cut before they are read, since no more of them is shown. */
const maxHtml = 20_000;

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
export function conferenceLink({ hangoutLink, conferenceData }: GoogleEvent): string | undefined {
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
