import { splitWords } from '../../text/fold-text.ts';
import { addDays, localInstant } from '../local-time.ts';
import { hourAndMinutes } from './rules.ts';
import { isDated, type TokenGroup } from './token-groups.ts';
import { type ClockToken, type DayToken, type Reading, readClockTime, type WeekdayToken } from './tokens.ts';
import { eveningWords } from './words.ts';

/** `end` is an offset in the folded text. */
type Resolved = { end: number; at: number; minutes?: number; allDay?: true; fromNow?: true };

const noon = 12 * 60;
const midnight = 24 * 60;
const dawn = 5 * 60;
/** "1 Uhr mittags" is 13:00, "11 Uhr mittags" is not 23:00. */
const middayEnd = 4 * 60;
/** On a dial, these are the hours of the afternoon. */
const dialMorning = 6 * 60;
const early = /fruh|morgens|vormittag|nacht|night|morning|heute\s+morgen/;
const midday = /(?<!vor)mittag/;
const bareHour = new RegExp(String.raw`^\s+${hourAndMinutes}`);
const phraseEnd = /^(?:\s*(?:$|[,;:!?)\]–—-])|\.(?!\d))/;

/** `limit` is where the next phrase begins. */
export function resolveTimePhrase(group: TokenGroup, limit: number, reading: Reading): Resolved | undefined {
  const { tokens } = group;
  if (tokens[0]?.kind === 'exact') return { end: group.end, at: tokens[0].at, fromNow: true };
  const days = tokens.filter((token) => token.kind === 'day' || token.kind === 'weekday');
  const day = days.find(isDated) ?? days[0];
  const needsClock = day?.kind === 'weekday' && day.short === true;
  const ownClock = tokens.find((token) => token.kind === 'clock');
  const { clock, end } = ownClock ? { clock: ownClock, end: group.end } : clockAfter(group, limit, needsClock, reading);
  if (clock) {
    const said = reading.folded.slice(group.start, end);
    const isEvening = [clock, ...days].some(({ evening }) => evening) || namesEvening(said);
    const isDialAfternoon = clock.dial && clock.minutes < dialMorning && !early.test(said);
    const isMidday = midday.test(said) && clock.minutes < middayEnd;
    // "heute um vier", said at ten, is no hour that has passed.
    const isOver = day?.kind === 'day' && day.date === reading.today.date && clock.minutes <= reading.today.minutes;
    const isLater = clock.open && (isEvening || isDialAfternoon || isMidday || (isOver && !early.test(said)));
    const at =
      afterMidnight(day, clock, said, reading) ?? instantAt(day, clock.minutes + (isLater ? noon : 0), reading);
    return { end, at, ...(clock.lasts && { minutes: clock.lasts }) };
  }
  return day && !needsClock ? { end, at: midnightOf(day, reading), allDay: true } : undefined;
}

/** A bare number behind a day is its hour when nothing follows that it could count: "morgen 10", "Mo 9". */
function clockAfter(
  { end }: TokenGroup,
  limit: number,
  needsClock: boolean,
  { folded }: Reading,
): { clock?: ClockToken; end: number } {
  const match = bareHour.exec(folded.slice(end));
  if (!match?.groups || end + match[0].length > limit) return { end };
  const rest = folded.slice(end + match[0].length);
  const clock = needsClock || phraseEnd.test(rest) ? readClockTime(match.groups, rest.startsWith('.')) : undefined;
  return clock ? { clock, end: end + match[0].length } : { end };
}

function namesEvening(text: string): boolean {
  return splitWords(text).some((word) => eveningWords.includes(word));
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
  // Weeks begin on Monday.
  if (day.week === 'after') return addDays(today.date, 7 + ((day.weekday + 6) % 7) - ((today.weekday + 6) % 7));
  const ahead = (day.weekday - today.weekday + 7) % 7;
  return addDays(today.date, ahead === 0 && day.week === 'next' ? 7 : ahead);
}
