import { throwBadRequest } from '../../../common/errors.ts';
import { quoted } from '../../../common/text/wording.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { namedDay, parseWhen } from '../../../common/time/parse-when.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import type { MeetingTime } from '../meetings/meeting.ts';
import { defaultMinutes, type MeetingArgs } from './meeting-fields.ts';

/** The time that an entry has now. */
type StoredTime = Pick<ProviderEntry, 'startAt' | 'endAt' | 'allDay'>;

interface Here {
  now: number;
  zone: string;
}

/** The time that a meeting is to take. `stored` is that of the entry that changes: it gives what the arguments leave open. */
export function readMeetingTime(args: MeetingArgs, here: Here, stored?: StoredTime): MeetingTime {
  return (args.allDay ?? stored?.allDay) ? wholeDays(args, here, stored) : clockTimes(args, here, stored);
}

function wholeDays({ start, end }: MeetingArgs, here: Here, stored?: StoredTime): MeetingTime {
  const { zone } = here;
  const first = start ? dateOf('start', start, here) : stored && localDate(stored.startAt, zone);
  if (!first) throwBadRequest('Give start: the date of the all-day entry.');
  const days = stored?.allDay ? Math.max(1, Math.round((stored.endAt - stored.startAt) / dayMs)) : 1;
  const after = end ? addDays(dateOf('end', end, here), 1) : addDays(first, days);
  if (after <= first) throwBadRequest('end must not be before start.');
  return { startAt: localInstant(first, 0, zone), endAt: localInstant(after, 0, zone), allDay: true };
}

function clockTimes({ start, end, minutes }: MeetingArgs, here: Here, stored?: StoredTime): MeetingTime {
  const startAt = start ? clockTimeOf('start', start, here) : stored?.startAt;
  if (startAt === undefined) throwBadRequest('Give start.');
  const keptMs = stored && !stored.allDay ? stored.endAt - stored.startAt : defaultMinutes * minuteMs;
  const lengthMs = minutes === undefined ? keptMs : minutes * minuteMs;
  const endAt = end ? clockTimeOf('end', end, here) : startAt + lengthMs;
  if (endAt <= startAt) throwBadRequest('end must be after start.');
  return { startAt, endAt };
}

function dateOf(field: string, text: string, here: Here): string {
  return namedDay(text, here.now, here.zone) ?? localDate(timeOf(field, text, here), here.zone);
}

/** Midnight is nobody's meeting: it is what a day without a clock time reads as. */
function clockTimeOf(field: string, text: string, here: Here): number {
  if (!namedDay(text, here.now, here.zone)) return timeOf(field, text, here);
  throwBadRequest(`${field} names a day without a clock time: give one ("tomorrow 9:00"), or allDay true.`);
}

function timeOf(field: string, text: string, { now, zone }: Here): number {
  return parseWhen(text, now, zone) ?? throwBadRequest(`I cannot read ${field} ${quoted(text, 60)}.`);
}
