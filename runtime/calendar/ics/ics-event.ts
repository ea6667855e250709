import { dropUndefined } from '../../../common/columns.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { type IcsComponent, propOf, propsOf, readComponents } from './components.ts';
import { type ContentLine, icsUnescape } from './content-line.ts';
import { describedZones } from './described-zones.ts';
import { icsLimits } from './ics-limits.ts';
import { type IcsDuration, type IcsTime, parseIcsDuration, parseIcsTime } from './ics-time.ts';
import { tzidZone } from './ics-zone.ts';

interface IcsAttendee {
  address: string;
  partstat: string;
}

/** One VEVENT: an appointment, the pattern of a series, or one changed occurrence. */
export interface IcsEvent {
  /** Its number among those of the text. */
  place: number;
  uid: string;
  title?: string;
  notes?: string;
  start: IcsTime;
  end?: IcsTime;
  duration?: IcsDuration;
  rrule?: string;
  rdates: IcsTime[];
  exdates: IcsTime[];
  /** The occurrence that it stands for. */
  recurrenceId?: IcsTime;
  cancelled: boolean;
  location?: string;
  description?: string;
  organizer?: string;
  attendees: IcsAttendee[];
  /** Its own mark of whether it takes the person's time. */
  takesTime?: boolean;
  url?: string;
  /** Where some programs put the join link. */
  conference: string[];
}

interface IcsCalendar {
  name?: string;
  zone: string;
  events: IcsEvent[];
}

/** What a text may weigh before it is unescaped and searched for links. */
const maxText = 50_000;
const maxName = 80;
const maxUid = 1000;

const transparencies: Record<string, boolean> = { OPAQUE: true, TRANSPARENT: false };

const propertyNames = new Set(
  [
    'X-WR-CALNAME X-WR-TIMEZONE UID SUMMARY LOCATION DESCRIPTION STATUS TRANSP URL ORGANIZER ATTENDEE',
    'TZID TZOFFSETFROM TZOFFSETTO',
    'DTSTART DTEND DURATION RRULE RDATE EXDATE RECURRENCE-ID X-GOOGLE-CONFERENCE X-MICROSOFT-SKYPETEAMSMEETINGURL',
  ].flatMap((names) => names.split(' ')),
);

export function* calendarOf(text: string, zone: string): Turns<IcsCalendar> {
  const calendar: IcsCalendar = { zone, events: [] };
  let place = 0;
  for (const component of yield* readComponents(text, propertyNames)) {
    if (component.name !== 'VCALENDAR') continue;
    calendar.zone = tzidZone(propOf(component, 'X-WR-TIMEZONE')?.value, zone);
    calendar.name ??= textOf(component, 'X-WR-CALNAME');
    const zones = yield* describedZones(component, newestYear(component), calendar.zone);
    for (const [index, child] of component.children.entries()) {
      if (child.name !== 'VEVENT') continue;
      const event = yield* readEvent(withKnownZones(child, zones), calendar.zone, index);
      if (event) calendar.events.push({ ...event, place });
      place++;
      yield;
    }
  }
  return dropUndefined({ ...calendar, name: calendar.name && cutText(calendar.name, maxName) });
}

/** Of the events: by the rules of that year a zone is known. */
function newestYear({ children }: IcsComponent): number {
  const years = children.map((child) => (child.name === 'VEVENT' && propOf(child, 'DTSTART')?.value.slice(0, 4)) || 0);
  return years.reduce<number>((newest, year) => Math.max(newest, Number(year) || 0), 1971);
}

function withKnownZones(component: IcsComponent, zones: ReadonlyMap<string, string>): IcsComponent {
  if (zones.size === 0) return component;
  const props = component.props.map((prop) => {
    const zone = zones.get(prop.params.get('TZID') ?? '');
    return zone ? { ...prop, params: new Map(prop.params).set('TZID', zone) } : prop;
  });
  return { ...component, props };
}

/** Nothing when its start, or the occurrence it stands for, is unreadable. */
function* readEvent(component: IcsComponent, zone: string, index: number): Turns<Omit<IcsEvent, 'place'> | undefined> {
  const start = timeOf(component, 'DTSTART', zone);
  const recurrenceId = timeOf(component, 'RECURRENCE-ID', zone);
  if (!start || (!recurrenceId && propOf(component, 'RECURRENCE-ID'))) return undefined;
  const [location, description] = [textOf(component, 'LOCATION'), textOf(component, 'DESCRIPTION')];
  const notes = [location, description].filter(Boolean).join('\n\n');
  const title = textOf(component, 'SUMMARY');
  return dropUndefined<Omit<IcsEvent, 'place'>>({
    uid: plainValue(component, 'UID')?.slice(0, maxUid) ?? `no-uid-${index}-${start.at}`,
    title: title && cutText(title, entryLimits.title),
    notes: notes ? cutText(notes, entryLimits.notes) : undefined,
    start,
    ...lengthOf(component, start, zone),
    rrule: plainValue(component, 'RRULE'),
    rdates: yield* listedTimes(component, 'RDATE', start.tz),
    exdates: yield* listedTimes(component, 'EXDATE', start.tz),
    recurrenceId,
    cancelled: plainValue(component, 'STATUS')?.toUpperCase() === 'CANCELLED',
    location,
    description,
    organizer: organizerOf(component),
    attendees: yield* attendeesOf(component),
    takesTime: transparencies[plainValue(component, 'TRANSP')?.toUpperCase() ?? ''],
    url: plainValue(component, 'URL'),
    conference: [
      ...propsOf(component, 'X-GOOGLE-CONFERENCE'),
      ...propsOf(component, 'X-MICROSOFT-SKYPETEAMSMEETINGURL'),
    ].map(({ value }) => value.trim()),
  });
}

/** An end before the start leaves the event without a length. */
function lengthOf(component: IcsComponent, start: IcsTime, zone: string): Pick<IcsEvent, 'end' | 'duration'> {
  const end = timeOf(component, 'DTEND', zone);
  if (end) return end.at >= start.at ? { end } : {};
  const duration = parseIcsDuration(plainValue(component, 'DURATION') ?? '');
  return duration && duration.days >= 0 && duration.ms >= 0 ? { duration } : {};
}

function timeOf(component: IcsComponent, name: string, zone: string): IcsTime | undefined {
  const prop = propOf(component, name);
  return prop && parseIcsTime(prop.value, prop.params, zone);
}

function* listedTimes(component: IcsComponent, name: string, zone: string): Turns<IcsTime[]> {
  const times: IcsTime[] = [];
  for (const { params, value } of propsOf(component, name)) {
    if (params.get('VALUE') === 'PERIOD') continue;
    for (const text of value.split(',', icsLimits.listedDates - times.length)) {
      const time = parseIcsTime(text, params, zone);
      if (time) times.push(time);
      yield;
    }
  }
  return times;
}

function organizerOf(component: IcsComponent): string | undefined {
  const prop = propOf(component, 'ORGANIZER');
  return prop && (mailAddress(prop) ?? (prop.params.get('CN')?.trim() || undefined));
}

function* attendeesOf(component: IcsComponent): Turns<IcsAttendee[]> {
  const attendees: IcsAttendee[] = [];
  for (const prop of propsOf(component, 'ATTENDEE')) {
    const address = mailAddress(prop);
    if (address) attendees.push({ address, partstat: (prop.params.get('PARTSTAT') ?? 'NEEDS-ACTION').toUpperCase() });
    yield;
  }
  return attendees;
}

/** The address of an organizer or attendee, in lower case. */
export function mailAddress({ value }: Pick<ContentLine, 'value'>): string | undefined {
  return /^mailto:\s*([^\s?]+)/i.exec(value.trim())?.[1]?.toLowerCase();
}

function plainValue(component: IcsComponent, name: string): string | undefined {
  return propOf(component, name)?.value.trim() || undefined;
}

function textOf(component: IcsComponent, name: string): string | undefined {
  const value = propOf(component, name)?.value.slice(0, maxText);
  return (value && icsUnescape(value).trim()) || undefined;
}
