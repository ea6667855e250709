import { dropUndefined } from '../../../common/columns.ts';
import {
  entryLimits,
  type MeetingFacts,
  type MeetingStanding,
  type TimeSpan,
} from '../../../common/records/calendar-entry.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import { addDays, localInstant } from '../../../common/time/local-time.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { shownLink, someFacts, unusualMark } from '../ics/meeting-facts.ts';
import { findMeetingLink } from '../ics/meeting-links.ts';
import type { GraphEvent } from './graph-event.ts';
import { graphDate, graphTime } from './graph-time.ts';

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
export function graphJoinLink({ onlineMeeting, onlineMeetingUrl }: GraphEvent): string | undefined {
  const link = (onlineMeeting?.joinUrl || onlineMeetingUrl || '').trim();
  return /^https:\/\//i.test(link) ? shownLink(link) : undefined;
}
