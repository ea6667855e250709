import { throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { CalendarSourceView, MeetingKind } from '../../../common/records/calendar-source.ts';
import type { Services } from '../../services.ts';
import { isMeetingLink } from '../ics/meeting-links.ts';
import type { OnlineMeeting } from '../meetings/meeting.ts';

type WantedKind = MeetingKind | 'any';

const kinds: readonly string[] = ['any', 'meet', 'teams'];
const kindWords: Record<WantedKind, string> = { any: 'an online meeting', meet: 'a Meet link', teams: 'a Teams link' };

export function readOnline(given = ''): OnlineMeeting | undefined {
  const online = given.trim();
  if (!online) return undefined;
  if (kinds.includes(online) || isMeetingLink(online)) return online as OnlineMeeting;
  return throwBadRequest(
    'online is "any", "meet", "teams" or the https join URL of a meeting (Zoom, Webex, Teams, Meet, Whereby, Jitsi).',
  );
}

/** The kind of link that the calendar itself is to make. */
export function wantedKind(online: OnlineMeeting | undefined): WantedKind | undefined {
  return kinds.includes(online ?? '') ? (online as WantedKind) : undefined;
}

/** The first of the person's calendars that makes such a link and takes meetings now. */
export function calendarMaking({ calendarSources }: Services, kind: WantedKind, sourceId?: string): CalendarSourceView {
  const source = calendarSources
    .list(humanId)
    .find((one) => (!sourceId || one.id === sourceId) && makes(one, kind) && !calendarSources.whyNot(one.id));
  if (source) return source;
  const who = sourceId ? 'This calendar cannot' : 'None of the connected calendars that can write can';
  const other = sourceId ? '' : ', or calendar.connect adds a Google or Microsoft calendar';
  return throwBadRequest(
    `${who} make ${kindWords[kind]}. Put a link instead: online "<URL>" (a Zoom, Webex or Jitsi link from the person's connected app or personal meeting link)${other}.`,
  );
}

function makes({ meetingKinds = [] }: CalendarSourceView, kind: WantedKind): boolean {
  return kind === 'any' ? meetingKinds.length > 0 : meetingKinds.includes(kind);
}
