import { splitWords } from '../../text/fold-text.ts';
import { addDays, localInstant } from '../local-time.ts';
import { startOfWeek, weekdays } from '../week.ts';
import { freeAfter, isDoubtful, isGerman, isOfOtherMatter, type Said } from './doubts.ts';
import { hourEnding, hourLeads } from './other-languages.ts';
import { hourAndMinutes } from './rules.ts';
import { aroundOf, isDated, isForeign, type Stretch, type TokenGroup } from './token-groups.ts';
import {
  type ClockToken,
  type DayToken,
  type Groups,
  type Reading,
  readClockTime,
  readSpan,
  type WeekdayToken,
} from './tokens.ts';
import { anyHour, earlyMatters, eveningMatter, eveningWords, partOfDayWords } from './words.ts';

type Half = 'open' | 'guessed' | 'either';

/** What a phrase means. */
export interface Moment {
  at: number;
  /** How long it lasts, when its end was said too. */
  minutes?: number;
  /** A day without a clock time: `at` is its local midnight. */
  allDay?: true;
  /** Relative to now, as "in 20 minutes". */
  fromNow?: true;
  /**
   * No word says on which side of noon its hour is: it may be on `either`, or was put where people mean it, which is after noon
   * where it is `guessed`.
   */
  half?: Half;
  /** The same hour on the other side of noon. */
  otherHalf?: number;
  /** Its words may belong to something else, or lack a part that wasn't read. */
  doubtful?: true;
}

const raw = String.raw;
const noon = 12 * 60;
const midnight = 24 * 60;
const dawn = 5 * 60;
/** The hours before it are those of the afternoon, when nothing else is said: "kids at 4". */
const morning = 6 * 60;
/** From here to noon, people mean the morning, "call Ann at 9", but where something happens in the evening, only from ten on. */
const lateMorning = 9 * 60;
const eveningEnd = 10 * 60;
const early = /fruh|morgens|vormittag|nacht|night|morning|heute\s+morgen/;
const midday = /(?<!vor|nach)mittag|(?<!\p{L})(?:midday|noon)(?!\p{L})/u;
const word = (words: string) => new RegExp(raw`(?<!\p{L})(?:${words})(?!\p{L})`, 'u');
const [isEarlyMatter, isAtAnyHour] = [word(earlyMatters), word(anyHour)];
const evening = new RegExp(eveningMatter, 'u');
const partOfDay = new RegExp(
  raw`^\s+(?:(?:in\s+(?:the|der)|am|at)\s+)?(?:${partOfDayWords.join('|')})(?![\p{L}\p{N}])`,
  'u',
);
const bareSpan = /^\s+(?<hour>\d{1,2})\s*[-–]\s*(?<endHour>\d{1,2})(?![\d:]|\.\d)/;
const bareHour = new RegExp(raw`^\s+${hourAndMinutes}`);
/** "à 15h30", "o 10" */
const foreignHour = new RegExp(
  raw`^(?<lead>(?:\s*(?<!\p{L})(?:${[...hourLeads].join('|')})(?=[\s-]))*)[\s-]*` +
    raw`(?<hour>\d{1,2})(?:[:.](?<minute>\d\d)|(?<sign>[h時时点點])(?<after>[0-5]\d)?)?(?![\d:])`,
  'u',
);

/** `limit` is where the next phrase begins. */
export function resolveTimePhrase(
  group: TokenGroup,
  limit: number,
  reading: Reading,
): (Moment & { places: Stretch[] }) | undefined {
  const [first] = group.tokens;
  if (first?.kind === 'exact') {
    const moment = { places: group.places, at: first.at, fromNow: true } as const;
    return isOfOtherMatter(group.places, reading) ? { ...moment, doubtful: true } : moment;
  }
  const said = readGroup(group, limit, reading);
  const { places, words, day, clock } = said;
  if (!clock) {
    if (!day || isShort(day)) return undefined;
    const moment = { places, at: midnightOf(day, reading), allDay: true } as const;
    return isDoubtful(said, reading) ? { ...moment, doubtful: true } : moment;
  }
  const { minutes, half } = onTheDial(clock, said, reading);
  const instant = (minutes: number) => instantAt(day, minutes, reading);
  return {
    places,
    at: afterMidnight(day, clock, words, reading) ?? instant(minutes),
    ...(clock.lasts && { minutes: clock.lasts }),
    ...(half && { half, otherHalf: instant(minutes < noon ? minutes + noon : minutes - noon) }),
    ...(isDoubtful(said, reading) && { doubtful: true }),
  };
}

function readGroup(group: TokenGroup, limit: number, { folded }: Reading): Said {
  const days = group.tokens.filter((token) => token.kind === 'day' || token.kind === 'weekday');
  const day = days.find(isDated) ?? days[0];
  const places = group.places.map((place) => ({ ...place, end: toItsEnd(place.end, limit, folded, day) }));
  const textOf = () => places.map(({ start, end }) => folded.slice(start, end)).join(' ');
  const clock = group.tokens.find((token) => token.kind === 'clock');
  if (clock || !day) return { group, places, words: textOf(), day, clock };

  const place = places[0] ?? group;
  const after = hourAfter(day, folded.slice(place.end, limit), folded.slice(limit));
  if (after) place.end += after.length;
  const words = textOf();
  const atNoon: ClockToken | undefined = midday.test(words)
    ? { kind: 'clock', minutes: noon, open: false, evening: false }
    : undefined;
  return { group, places, words, day, clock: after?.clock ?? atNoon, mayCount: after?.mayCount };
}

/** "tomorrow morning"; what may follow an hour was read with it. */
function toItsEnd(end: number, limit: number, folded: string, day: Said['day']): number {
  const isAbroad = day && isForeign(day);
  if (!isAbroad && /(?:\d|uhr)$/.test(folded.slice(end - 3, end))) return end;
  const ending = isAbroad ? hourEnding : partOfDay;
  const length = ending.exec(folded.slice(end, end + 40))?.[0].length ?? 0;
  return end + length <= limit ? end + length : end;
}

/** A bare number behind a day is its hour when nothing follows that it could count: "morgen 10", "Mo 9", "Freitag 10-12". */
function hourAfter(day: DayToken | WeekdayToken, text: string, beyond: string) {
  const read = (pattern: RegExp, reader: (groups: Groups, dotFollows: boolean) => ClockToken | undefined) => {
    const match = pattern.exec(text);
    if (!match?.groups) return undefined;
    const length = match[0].length;
    const rest = text.slice(length) + beyond.slice(0, 9);
    // "Sonntag 3. Advent"
    const mayCount = !match.groups.sign && (!freeAfter.test(rest) || /^\.\s+\p{L}/u.test(rest));
    if (mayCount && !isShort(day) && !isForeign(day)) return undefined;
    const clock = reader(match.groups, rest.startsWith('.'));
    return clock && { clock, length, mayCount };
  };
  if (!isForeign(day)) return read(bareSpan, readSpan) ?? read(bareHour, readClockTime);
  return read(foreignHour, ({ lead, sign, after, ...groups }) =>
    lead || sign ? readClockTime({ ...groups, minute: groups.minute ?? after }, false) : undefined,
  );
}

function isShort(day: DayToken | WeekdayToken): boolean {
  return day.kind === 'weekday' && day.short === true;
}

/** Where on the day an hour is that people say of a dial, which has twelve. */
function onTheDial(
  { minutes, open, padded, evening: isEveningHour, lasts = 0 }: ClockToken,
  { group, places, words, day }: Said,
  { folded, today }: Reading,
): { minutes: number; half?: Half } {
  if (!open) return { minutes };
  const isEvening =
    isEveningHour ||
    group.tokens.some((token) => 'evening' in token && token.evening) ||
    splitWords(words).some((word) => eveningWords.includes(word));
  if (isEvening) return { minutes: minutes + noon };
  if (early.test(words) || padded) return { minutes };
  if (midday.test(words)) return { minutes: minutes < morning ? minutes + noon : minutes };

  const [before] = aroundOf(group, folded);
  const [, after] = aroundOf(places.at(-1) ?? group, folded);
  const between = places.slice(1).map(({ start }, index) => folded.slice(places[index]?.end, start));
  const matter = [before, ...between, after].join(' ');
  // "heute um vier", said at ten, is no hour that has passed.
  const isOver = day?.kind === 'day' && day.date === today.date && minutes <= today.minutes;
  const [isInEvening] = evening.exec(matter) ?? [];
  const isLate = minutes < eveningEnd && isInEvening && freeAfter.test(matter.slice(isInEvening.length));
  if (isOver || isLate) return { minutes: minutes + noon, half: 'guessed' };
  const isEarly = isEarlyMatter.test(matter);
  // "Call Ann at 9", said in the afternoon, may well be tonight.
  const isAhead = !day && today.minutes >= noon && today.minutes < minutes + noon;
  if (isAhead && (isEarly || minutes >= morning)) return { minutes, half: 'either' };
  if (isEarly || (minutes >= morning && isGerman(words) && /\d[:.]\d\d(?!\.)|uhr/.test(words))) return { minutes };
  if (isAtAnyHour.test(matter)) return { minutes, half: 'either' };
  if (minutes < morning && !(day && isForeign(day))) return { minutes: minutes + noon, half: 'guessed' };
  return { minutes, half: minutes < lateMorning && minutes + lasts < noon ? 'either' : 'open' };
}

/**
 * The instant of an hour from midnight to dawn in a phrase that names the night. The night of a day ends on the
 * next one ("Freitagnacht um 2"), but "Freitag, 2 Uhr nachts" is on Friday, and tonight's hour is the next such hour.
 */
function afterMidnight(
  day: DayToken | WeekdayToken | undefined,
  clock: ClockToken,
  said: string,
  reading: Reading,
): number | undefined {
  const minutes = clock.minutes % noon;
  if (!/nacht|night/.test(said) || minutes >= dawn || clock.minutes >= noon + 60) return undefined;
  if (!day || (day.kind === 'day' && day.date === reading.today.date)) return instantAt(undefined, minutes, reading);
  const isNextDay = clock.minutes >= noon || !said.includes('nachts');
  return instantAt(day, minutes + (isNextDay ? midnight : 0), reading);
}

/** A time that has passed means tomorrow when it stands alone, and next week when it is on today's weekday. */
function instantAt(day: DayToken | WeekdayToken | undefined, minutes: number, reading: Reading): number {
  const date = day ? dateOf(day, reading) : reading.today.date;
  const at = localInstant(date, minutes, reading.zone);
  if (at > reading.now || day?.kind === 'day') return at;
  return localInstant(addDays(date, day ? 7 : 1), minutes, reading.zone);
}

/** "Montag" said on a Monday is next Monday. */
function midnightOf(day: DayToken | WeekdayToken, reading: Reading): number {
  const date = dateOf(day, reading);
  const isNextWeek = day.kind === 'weekday' && date === reading.today.date && day.week !== 'this';
  return localInstant(addDays(date, isNextWeek ? 7 : 0), 0, reading.zone);
}

function dateOf(day: DayToken | WeekdayToken, { today }: Reading): string {
  if (day.kind === 'day') return day.date;
  if (day.week === 'after') return addDays(startOfWeek(today.date), 7 + weekdays.indexOf(day.weekday));
  const ahead = (day.weekday - today.weekday + 7) % 7;
  return addDays(today.date, ahead === 0 && day.week === 'next' ? 7 : ahead);
}
