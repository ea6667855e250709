import { calendarKinds, signInKinds } from '../../../common/connectors/calendar-kinds.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { quoted } from '../../../common/text/wording.ts';
import type { Services } from '../../services.ts';
import type { CalendarSources } from '../calendar-sources.ts';
import { kindWords, type MeetingArgs, readOnline, type WantedKind, wantedKind } from './meeting-fields.ts';

/** The calendar that takes a new entry. Before anybody is asked about one that none can take. */
export function calendarFor({ calendar, online, with: invited = [] }: MeetingArgs, services: Services): string {
  const kind = wantedKind(readOnline(online));
  const sourceId = calendar || usualCalendar(services, kind, invited.length > 0);
  if (kind) return calendarMaking(services, kind, sourceId).id;
  const found = services.calendarSources.meetings.writer(humanId, sourceId);
  return 'source' in found ? found.source.id : throwBadRequest(found.reason);
}

/** The first that was connected, as `MeetingWriter.writer` has it; nothing where none takes such an entry. */
function usualCalendar(
  { calendarSources }: Services,
  kind: WantedKind | undefined,
  isInviting: boolean,
): string | undefined {
  const fit = calendarSources.list(humanId).filter((one) => makes(one, kind) && calendarSources.takesMeetings(one.id));
  const [first] = fit;
  // Guests get their letter from the calendar's own address, which may be the person's private one, and cannot be sent back.
  if (isInviting && fit.length > 1)
    throwBadRequest(
      `Nothing was done: calendar says from which one the invitations go out: ${namesOf(calendarSources, fit)}.`,
    );
  const whyNot = first && calendarSources.whyNot(first.id);
  if (!whyNot) return first?.id;
  const others = fit.filter(({ id }) => calendarSources.whyNot(id) === undefined);
  const elsewhere =
    others.length > 0 ? ` To put this one elsewhere, calendar names ${namesOf(calendarSources, others)}.` : '';
  return throwBadRequest(
    `Nothing was done: new appointments go to ${namesOf(calendarSources, [first])}, which takes none now. ${whyNot}${elsewhere}`,
  );
}

function namesOf(calendarSources: CalendarSources, sources: readonly CalendarSourceView[]): string {
  return listText(
    sources.map(({ id }) => `${quoted(calendarSources.nameOf(id) ?? '', 60)} (${id})`),
    'or',
  );
}

/** The first of the person's calendars that makes such a link and takes meetings now. */
export function calendarMaking({ calendarSources }: Services, kind: WantedKind, sourceId?: string): CalendarSourceView {
  const source = calendarSources
    .list(humanId)
    .find((one) => (!sourceId || one.id === sourceId) && makes(one, kind) && !calendarSources.whyNot(one.id));
  if (source) return source;
  const who = sourceId ? 'This calendar cannot' : 'None of the connected calendars that can write can';
  const addable = signInKinds
    .filter((one) => kind === 'any' || calendarKinds[one].online === kind)
    .filter((one) => calendarSources.signIns[one].whyNot === undefined)
    .map((one) => calendarKinds[one].account);
  const other =
    sourceId || addable.length === 0 ? '' : `, or calendar.connect adds a ${listText(addable, 'or')} calendar`;
  return throwBadRequest(
    `${who} make ${kindWords[kind]}. Put a link instead: online "<URL>" (a Zoom, Webex or Jitsi link from the person's connected app or personal meeting link)${other}.`,
  );
}

/** Any calendar takes a meeting without a link of its own. */
export function makes({ meetingKinds = [] }: CalendarSourceView, kind: WantedKind | undefined): boolean {
  if (!kind) return true;
  return kind === 'any' ? meetingKinds.length > 0 : meetingKinds.includes(kind);
}
