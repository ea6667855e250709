import type { ComponentChildren } from 'preact';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { CalendarEntry, MeetingStanding } from '../../../../common/records/calendar-entry.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { Facts } from '../../controls/layout/table.tsx';
import { linkPlace } from '../../conversation/blocks/link-place.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { openLink } from '../../foundation/addresses.ts';
import { openAppointment } from '../../foundation/page-signals.ts';
import { longDate } from './dates.ts';
import { untitled } from './shown-appointments.ts';
import './appointment-dialog.css';

const standings: Record<MeetingStanding, string> = {
  organizer: 'You invited',
  invited: 'Not answered',
  accepted: 'Accepted',
  tentative: 'Maybe',
  declined: 'Declined',
};

/** What is known of an appointment. It is changed in the calendar that it comes from. */
export function AppointmentDialog() {
  const entry = openAppointment.value;
  const { title = '', notes = '', sourceId, meeting = {} } = entry ?? {};
  const {
    location = '',
    joinUrl = '',
    organizer,
    attendees = [],
    response,
    takesTime: _,
    ref: __,
    ...others
  } = meeting;
  others satisfies NothingElse;
  const source = calendarSourceList.items.value.find(({ id }) => id === sourceId);
  const place = linkPlace(location) ? <Link url={location} /> : location;
  const facts: [string, ComponentChildren][] = [
    ['When', entry && whenText(entry)],
    ['Place', place],
    ['Link', joinUrl !== location && linkPlace(joinUrl) && <Link url={joinUrl} />],
    ['Invited by', organizer],
    ['With', attendees.join(', ')],
    ['Your answer', response && standings[response]],
    ['Calendar', source?.label],
  ];
  // The notes of a connected calendar begin with the place.
  const text = (location && notes.startsWith(location) ? notes.slice(location.length) : notes).trim();
  const close = () => (openAppointment.value = null);
  return (
    <Dialog open={entry !== null} onClose={close} title={title || untitled} class="appointment">
      <Facts facts={facts.filter(([, value]) => value)} />
      {text && <p>{text}</p>}
      {source?.tellsNobody && (organizer || attendees.length > 0) && (
        <p>This calendar sends no invitations, changes or answers: let the others know yourself.</p>
      )}
    </Dialog>
  );
}

function Link({ url }: { url: string }) {
  return (
    <button type="button" class="link" title={url} onClick={() => openLink(url)}>
      {linkPlace(url)}
    </button>
  );
}

function whenText({ startAt, endAt, allDay }: CalendarEntry): string {
  const zone = pageTimeZone.value;
  // All-day appointments end with the midnight after their last day.
  const [first, last] = [localDate(startAt, zone), localDate(Math.max(startAt, endAt - 1), zone)];
  const day = longDate(first);
  if (allDay) return first === last ? `${day}, all day` : `${day} – ${longDate(last)}`;
  const end = clockTime(endAt, zone);
  return `${day}, ${clockTime(startAt, zone)} – ${first === last ? end : `${longDate(last)}, ${end}`}`;
}
