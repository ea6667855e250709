import type { MeetingKind } from '../../../common/connectors/calendar-kinds.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { ReadOf } from '../../../common/fields/fields.ts';
import { is } from '../../../common/fields/is.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { quoted } from '../../../common/text/wording.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { namedDay, parseWhen } from '../../../common/time/parse-when.ts';
import { timeDescription } from '../../tasks/tools/task-arguments.ts';
import { filledText } from '../../tools/tool-fields.ts';
import type { ProviderEntry } from '../calendar-provider.ts';
import { isMeetingLink } from '../ics/meeting-links.ts';
import { type MeetingTime, meetingAnswers, type OnlineMeeting } from '../meetings/meeting.ts';

const defaultMinutes = 30;

const people = is.list(is.text(entryLimits.address), entryLimits.attendees).maybe();

export const meetingFields = {
  action: is.oneOf(['create', 'change', 'cancel', 'answer']),
  id: filledText(100).maybe().about("The entry's id from calendar.list (change, cancel, answer)."),
  version: filledText(20)
    .maybe()
    .about(
      "The entry's version as I last saw it (change, cancel, answer). Changed elsewhere since, it stays as it is.",
    ),
  title: filledText(entryLimits.title).maybe(),
  start: is.text().maybe().about(`A bare date with allDay: the whole day. ${timeDescription}`),
  end: is.text().maybe().about('Default start plus minutes. With allDay: the last day (a bare date).'),
  minutes: is
    .integer(5, 1440)
    .maybe()
    .about(`The length when there is no end (create: ${defaultMinutes}; change: kept when only start moves).`),
  allDay: is.boolean.maybe(),
  overlaps: is.boolean.maybe().about('Create: true = also where the person is busy; else a taken time is refused.'),
  where: is.text(entryLimits.location).maybe().about('A place or address.'),
  notes: is.text(entryLimits.notes).maybe(),
  with: people.about('E-mail addresses of the people to invite (on change: in addition to those already invited).'),
  without: people.about('Change: e-mail addresses to take off the list.'),
  online: is
    .text(entryLimits.joinUrl)
    .maybe()
    .about(
      'The join link: "any" = the calendar makes its own (Meet on Google, Teams on Microsoft; iCloud and other CalDAV calendars cannot), "meet" or "teams" = that kind, or an https join URL made elsewhere (Zoom, Webex, Jitsi … from the person\'s connected app or personal meeting link), which goes into the place. A calendar that cannot make the link asked for is refused before anything is sent.',
    ),
  answer: is.oneOf(meetingAnswers).maybe().about('For action answer.'),
  series: is.boolean
    .maybe()
    .about('For action answer: true answers for all dates of a series; else I answer for the date of the entry alone.'),
  comment: is.text(500).maybe().about('A line that goes with the answer, or the reason of a cancellation.'),
  calendar: is
    .text(100)
    .maybe()
    .about(
      "Create: a sourceId from calendar.connect list; default the person's first calendar that can write. With people to invite and several that can, I name one.",
    ),
};

export const kindWords: Record<WantedKind, string> = {
  any: 'an online meeting',
  meet: 'a Meet link',
  teams: 'a Teams link',
};
const kinds = Object.keys(kindWords);

export type MeetingArgs = ReadOf<typeof meetingFields>;

const [making, changing] = [
  ['create', 'change'],
  ['change', 'cancel', 'answer'],
] as const;

/** The actions that heed an argument. */
const heededBy = {
  id: changing,
  version: changing,
  title: making,
  start: making,
  end: making,
  minutes: making,
  allDay: making,
  overlaps: making,
  where: making,
  notes: making,
  with: making,
  without: making,
  online: making,
  answer: ['answer'],
  series: ['answer'],
  comment: ['cancel', 'answer'],
  calendar: ['create'],
} as const satisfies Record<Exclude<keyof MeetingArgs, 'action'>, readonly MeetingArgs['action'][]>;

const naming = ['title', 'where', 'allDay', 'calendar'];
const timing = ['start', 'end', 'minutes'];

/** Beside its id, models also say what the entry is called and when it is. In an answer, a time would be another one that they offer. */
function onlyNamesEntry(name: string, action: MeetingArgs['action']): boolean {
  return naming.includes(name) || (action === 'cancel' && timing.includes(name));
}

/** Without what the action leaves unread: whoever is asked about it is not told of a title that the entry may not have. */
export function heededArgs(args: MeetingArgs): MeetingArgs {
  const isHeeded = (name: string) =>
    name === 'action' || heededBy[name as keyof typeof heededBy].some((action) => action === args.action);
  return Object.fromEntries(Object.entries(args).filter(([name]) => isHeeded(name))) as MeetingArgs;
}

/** What the agent counts on and this action would leave undone: the other dates of a series would stay, when one is cancelled. */
export function checkHeeded({ action, ...given }: MeetingArgs): void {
  for (const name of Object.keys(heededBy) as (keyof typeof heededBy)[]) {
    const [value, actions] = [given[name], heededBy[name]];
    const isGiven = Array.isArray(value) ? value.length > 0 : !!value;
    if (!isGiven || actions.some((one) => one === action) || onlyNamesEntry(name, action)) continue;
    throwBadRequest(
      name === 'series'
        ? `Nothing was done: I ${action} one date at a time; all dates at once only the person can, in the calendar itself.`
        : `Nothing was done: ${name} goes with ${listText(actions)} and does nothing in ${action}.`,
    );
  }
}

/** The time that an entry has now. */
type StoredTime = Pick<ProviderEntry, 'startAt' | 'endAt' | 'allDay'>;

interface Here {
  now: number;
  zone: string;
}

/** The time that a meeting is to take. `stored` is that of the entry that changes: it gives what the arguments leave open. */
export function readMeetingTime(args: MeetingArgs, here: Here, stored?: StoredTime): MeetingTime {
  if (args.allDay ?? stored?.allDay) {
    if (args.allDay === undefined && (args.minutes || [args.start, args.end].some((text) => hasClockTime(text, here))))
      throwBadRequest('This entry lasts whole days. For a clock time give allDay: false, and start with its date.');
    return wholeDays(args, here, stored);
  }
  return clockTimes(args, here, stored);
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
  const startAt = start ? clockTimeOf('start', start, here, stored?.startAt) : stored?.startAt;
  if (startAt === undefined) throwBadRequest('Give start.');
  if (!start && stored?.allDay) throwBadRequest('Give start, too: the entry has lasted whole days, so it has no hour.');
  const keptMs = stored && !stored.allDay ? stored.endAt - stored.startAt : defaultMinutes * minuteMs;
  const lengthMs = minutes === undefined ? keptMs : minutes * minuteMs;
  const endAt = end ? endOf(end, here, startAt) : startAt + lengthMs;
  if (endAt <= startAt) throwBadRequest('end must be after start.');
  return { startAt, endAt };
}

function dateOf(field: string, text: string, here: Here): string {
  return namedDay(text, here.now, here.zone) ?? localDate(timeOf(field, text, here), here.zone);
}

function hasClockTime(text: string | undefined, here: Here): boolean {
  if (!text || namedDay(text, here.now, here.zone)) return false;
  const at = timeOf('start', text, here);
  return at !== localInstant(localDate(at, here.zone), 0, here.zone);
}

const hourAlone = /^\d{1,2}(?:[:.]\d\d)?(?:\s*(?:uhr|h|[ap]\.?m\.?))?$/i;

/**
 * Midnight is nobody's meeting: it is what a day without a clock time reads as. An hour alone is one of the day on which the
 * entry lies or begins, as `besides` says.
 */
function clockTimeOf(field: string, text: string, here: Here, besides?: number): number {
  if (besides !== undefined && hourAlone.test(text.trim())) {
    const { zone } = here;
    return timeOf(field, text, { zone, now: localInstant(localDate(besides, zone), 0, zone) - 1 });
  }
  if (!namedDay(text, here.now, here.zone)) return timeOf(field, text, here);
  throwBadRequest(`${field} names a day without a clock time: give one ("tomorrow 9:00"), or allDay true.`);
}

/** What begins late ends the next night. An hour that lies just before the start is a slip. */
function endOf(text: string, here: Here, startAt: number): number {
  const at = clockTimeOf('end', text, here, startAt);
  if (at > startAt || !hourAlone.test(text.trim())) return at;
  const next = timeOf('end', text, { ...here, now: startAt });
  return next - startAt <= dayMs / 2 ? next : at;
}

function timeOf(field: string, text: string, { now, zone }: Here): number {
  return parseWhen(text, now, zone) ?? throwBadRequest(`I cannot read ${field} ${quoted(text, 60)}.`);
}

export type WantedKind = MeetingKind | 'any';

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
