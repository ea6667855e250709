import { hourMs, hoursAndMinutes } from '../../../../common/time/durations.ts';
import { localParts } from '../../../../common/time/local-time.ts';
import { allDayDates } from '../../all-day-dates.ts';
import type { MeetingTime } from '../../meetings/meeting.ts';
import { utcStamp } from '../ics-time.ts';

const maxLineBytes = 75;
/** What no calendar text may hold. Tabs and line breaks may stay. */
const controls = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;

export function icsEscape(text: string): string {
  return text
    .replace(controls, '')
    .replace(/[\\;,]/g, '\\$&')
    .replace(/\r\n|[\r\n\x85\u2028\u2029]/g, '\\n');
}

/** The text of a calendar object, with long lines folded. */
export function joinIcsLines(lines: readonly string[]): string {
  return lines.map((line) => `${foldIcsLine(line)}\r\n`).join('');
}

/** A character is never split. */
function foldIcsLine(line: string): string {
  const bytes = Buffer.from(line);
  const pieces: string[] = [];
  let start = 0;
  do {
    // The blank that begins a further piece counts.
    let end = Math.min(bytes.length, start + maxLineBytes - (start > 0 ? 1 : 0));
    while (isInsideCharacter(bytes[end])) end--;
    pieces.push(bytes.toString('utf8', start, end));
    start = end;
  } while (start < bytes.length);
  return pieces.join('\r\n ');
}

function isInsideCharacter(byte = 0): boolean {
  return (byte & 0xc0) === 0x80;
}

/** On the clock of `tz`, which the object must define, or else in UTC. */
export function icsTimeLines(time: MeetingTime, zone: string, tz?: string): string[] {
  const { startAt, endAt, allDay } = time;
  if (allDay) {
    const [first, end] = allDayDates(time, zone);
    return [`DTSTART;VALUE=DATE:${digits(first)}`, `DTEND;VALUE=DATE:${digits(end)}`];
  }
  const timeOf = (at: number) => (tz ? `;TZID=${tz}:${localStamp(at, tz)}` : `:${utcStamp(at)}`);
  return [`DTSTART${timeOf(startAt)}`, `DTEND${timeOf(endAt > startAt ? endAt : startAt + hourMs)}`];
}

/** The instant, written as another value is: a date, a time in UTC, or one on the clock of `tz`. */
export function stampLike(value: string, at: number, tz: string): string {
  if (/^\d{8}$/.test(value.trim())) return digits(localParts(at, tz).date);
  return /z\s*$/i.test(value) ? utcStamp(at) : localStamp(at, tz);
}

function localStamp(at: number, tz: string): string {
  const { date, minutes } = localParts(at, tz);
  return `${digits(date)}T${digits(hoursAndMinutes(minutes))}${utcStamp(at).slice(-3, -1)}`;
}

export function attendeeLine(address: string): string {
  return `ATTENDEE;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:${address}`;
}

function digits(text: string): string {
  return text.replace(/\D/g, '');
}
