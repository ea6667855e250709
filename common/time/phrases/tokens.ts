import type { FoldedText } from '../../text/fold-with-places.ts';
import { minuteMs } from '../durations.ts';
import { addDays, type LocalParts } from '../local-time.ts';
import {
  amountWords,
  eveningWords,
  hourWords,
  minutesBesideHour,
  months,
  unitsInDays,
  unitsInMinutes,
} from './words.ts';

/** A text, and the moment and place it is read from. */
export interface Reading extends FoldedText {
  text: string;
  now: number;
  zone: string | undefined;
  today: LocalParts;
}

export interface ClockToken {
  kind: 'clock';
  minutes: number;
  /** An hour that may still move to the afternoon. */
  open: boolean;
  evening: boolean;
  /** Written as on a clock of 24 hours: "04:00". */
  padded?: boolean;
  /** Minutes until the end that was said with it: "von 14 bis 16 Uhr". */
  lasts?: number;
}

export interface WeekdayToken {
  kind: 'weekday';
  weekday: number;
  /** "next" is the next such day, "after" the one in the week after this. */
  week?: 'this' | 'next' | 'after';
  evening?: boolean;
  /** Abbreviated: it counts only together with a clock time or a date. */
  short?: boolean;
  /** The first of several, "Mo-Fr", or perhaps another word: "So gegen 4". */
  doubtful?: boolean;
  foreign?: Spelling;
}

/** Whether a word of another language stands there as its calendar spells it, or only much like it. */
export type Spelling = 'exact' | 'like';

export interface DayToken {
  kind: 'day';
  date: string;
  evening?: boolean;
  /** Written as a calendar date. */
  dated?: boolean;
  foreign?: Spelling;
}

/** `vague`: it names a time, but no day: "next month". */
export type Token = { kind: 'exact'; at: number } | { kind: 'vague' } | DayToken | WeekdayToken | ClockToken;

/** A token with its offsets in the folded text. */
export type Placed = Token & { start: number; end: number };

/** The named groups of a rule's match. */
export type Groups = Partial<Record<string, string>>;

/** Gives what a rule's match means. */
export type Read = (groups: Groups, reading: Reading, place: { start: number; end: number }) => Token | undefined;

/** Dates beyond these have no four-digit year in every zone. */
const years = { first: 1000, last: 9998 };
const maxDaysAhead = 2_000_000;
/** Said before this time, "tomorrow" is the day that has just begun. */
const nightEndMinutes = 4 * 60;
const noon = 12 * 60;

/** `dotFollows`: the text goes on with a full stop right after the match. */
export function readClockTime(groups: Groups, dotFollows: boolean): ClockToken | undefined {
  const { hour = '', separator, minute = '0', late, marker, partOfDay = '' } = groups;
  const minutes = amountWords.get(late ?? '') ?? Number(late ?? minute);
  const isDate = separator === '.' && dotFollows && !marker && !partOfDay && minutes >= 1 && minutes <= 12;
  if (isDate) return undefined;
  let hours = hourWords.get(hour) ?? Number(hour);
  const half = /^([ap])\.?m/.exec(marker ?? '')?.[1];
  if (half) {
    if (hours < 1 || hours > 12) return undefined;
    hours = (hours % 12) + (half === 'p' ? 12 : 0);
  }
  if (hours > 23 || minutes > 59) return undefined;
  const open = !half && hours >= 1 && hours <= 11;
  const evening = eveningWords.includes(partOfDay);
  return { kind: 'clock', minutes: hours * 60 + minutes, open, evening, ...(hour.startsWith('0') && { padded: true }) };
}

/** "halb sechs" is 5:30, and "viertel vor eins" 12:45. */
export function readBesideHour(groups: Groups): ClockToken | undefined {
  const { part = '', count = '', side = '' } = groups;
  const clock = readClockTime(groups, false);
  if (!clock) return undefined;
  const distance = part.startsWith('hal') ? 30 : (minutesBesideHour.get(count) ?? 15);
  const isAfter = /^(nach|past)$/.test(side);
  const beside = clock.minutes + (isAfter ? distance : -distance);
  const minutes = beside < 60 && clock.open ? beside + noon : beside;
  return { ...clock, minutes, open: minutes < noon && (clock.open || clock.minutes === noon) };
}

/** "14-16 Uhr"; in "11-1pm" and "from 9 to 5" the first hour is before noon. */
export function readSpan({ endHour, endMinute, half, ...groups }: Groups): ClockToken | undefined {
  const begin = readClockTime(half ? { ...groups, marker: `${half}m` } : groups, false);
  const end = readClockTime({ ...groups, hour: endHour, minute: endMinute }, false);
  if (!begin || !end || begin.minutes === end.minutes) return undefined;
  // The end is the next such hour on the dial, or on the next day.
  const ahead = end.minutes - begin.minutes;
  const lasts = [0, noon, 2 * noon].map((later) => ahead + later).find((minutes) => minutes > 0) ?? 0;
  const isShared = groups.marker?.endsWith('m') && !half;
  return { ...begin, minutes: isShared ? (end.minutes - lasts + 2 * noon) % (2 * noon) : begin.minutes, lasts };
}

export function readRelative(
  { number, word = '', unit = '', half, more = '0', halfMore }: Groups,
  reading: Reading,
): Token | undefined {
  const amount = number ? Number(number.replace(',', '.')) : (amountWords.get(word) ?? (half ? 1 : 0));
  if (amount <= 0) return undefined;
  const daysEach = unitsInDays.get(unit);
  if (daysEach) {
    const days = Math.round(amount) * daysEach;
    return days > maxDaysAhead ? undefined : { kind: 'day', date: addDays(reading.today.date, days) };
  }
  const each = half ? 30 : (unitsInMinutes.get(unit) ?? 1);
  const minutes = amount * each + Number(more) + (halfMore ? each / 2 : 0);
  if (minutes > maxDaysAhead * 24 * 60) return undefined;
  return { kind: 'exact', at: reading.now + Math.round(minutes * minuteMs) };
}

export function readNearDay({ today, tomorrow }: Groups, reading: Reading): DayToken {
  if (today) return { ...dayAhead(0, reading), evening: today === 'tonight' };
  return dayAhead(tomorrow ? 1 : 2, reading);
}

export function dayAhead(days: number, { today: { date, minutes } }: Reading): DayToken {
  return { kind: 'day', date: addDays(date, days - (days > 0 && minutes < nightEndMinutes ? 1 : 0)) };
}

/** Without a year, the next such date from today on. */
export function readDate({ year, month = '', day }: Groups, { today }: Reading): DayToken | undefined {
  const inYear = (number: number) => existingDate(number, months.get(month) ?? Number(month), Number(day));
  const thisYear = Number(today.date.slice(0, 4));
  let date = inYear(year ? Number(year) + (year.length === 2 ? 2000 : 0) : thisYear);
  if (!year && date && date < today.date) date = inYear(thisYear + 1);
  return date ? { kind: 'day', date, dated: true } : undefined;
}

/** "am 14." is the next 14th. */
export function readDayOfMonth({ day }: Groups, { today }: Reading): DayToken | undefined {
  const [year = 0, month = 0] = today.date.split('-').map(Number);
  const dates = [0, 1, 2].map((ahead) =>
    existingDate(year + Math.floor((month - 1 + ahead) / 12), ((month - 1 + ahead) % 12) + 1, Number(day)),
  );
  const date = dates.find((found) => found && found >= today.date);
  return date ? { kind: 'day', date, dated: true } : undefined;
}

function existingDate(year: number, month: number, day: number): string | undefined {
  const date = new Date(Date.UTC(year, month - 1, day));
  const exists = year >= years.first && year <= years.last && date.getUTCMonth() === month - 1;
  return exists ? date.toISOString().slice(0, 10) : undefined;
}
