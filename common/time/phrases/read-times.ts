import { localParts } from '../local-time.ts';
import { findEarlyReminder } from './early-reminder.ts';
import { foldForMatching } from './fold-for-matching.ts';
import { isRepeated } from './is-repeated.ts';
import { type Moment, resolveTimePhrase } from './resolve-time-phrase.ts';
import { findTokens } from './rules.ts';
import { groupTokens, type Stretch } from './token-groups.ts';
import type { Placed, Reading } from './tokens.ts';

/** `start` and `end` span all of its places. */
export interface TimePhrase extends Stretch, Moment {
  /** Where its words stand in the text. Its day may stand apart from its hour: "Tomorrow dentist at 3pm". */
  places: Stretch[];
  text: string;
  /** Its line asks for a reminder before it, without a length of time that could be read. */
  vagueReminder?: true;
}

/** What a text says of a time. Nothing but `sure` is taken without somebody's word. */
export interface TimesRead {
  /** The one time of the text, said plainly. */
  sure?: TimePhrase;
  /** Times that may be meant: one of several, part of a title, or beside words that weren't read. In text order. */
  offered: TimePhrase[];
  /** It names a time, too, that gives no day: "next month". */
  vague: boolean;
}

/**
 * The times that a text names, as seen from `now` in the zone. A bare day is too often no deadline, so it is sure only where
 * `daysCount`.
 */
export function readTimes(text: string, now: number, zone: string | undefined, daysCount = false): TimesRead {
  const reading = { ...foldForMatching(text), text, now, zone, today: localParts(now, zone) };
  const tokens = findTokens(reading);
  const phrases = phrasesOf(reading, tokens);
  const vague = tokens.some(({ kind }) => kind === 'vague');
  const [only, second] = phrases;
  const isSure =
    only && !second && only.half !== 'either' && !only.doubtful && !only.vagueReminder && (daysCount || !only.allDay);
  return { ...(isSure ? { sure: only, offered: [] } : { offered: phrases }), vague };
}

/** The one time that a text names plainly, though its hour may be before or after noon. */
export function onlyTime({ sure, offered: [first, second] }: TimesRead): TimePhrase | undefined {
  return sure ?? (first?.half === 'either' && !second && !first.doubtful && !first.vagueReminder ? first : undefined);
}

/** Each time that may be picked, with a text of its own: an hour that may be before or after noon is two. */
export function timesNamed({ sure, offered }: TimesRead): TimePhrase[] {
  if (sure) return [sure];
  const times = offered.flatMap((phrase) =>
    phrase.half === 'either' && phrase.otherHalf !== undefined
      ? [phrase, { ...phrase, at: phrase.otherHalf, text: `${phrase.text} pm` }]
      : phrase,
  );
  const seen = new Map<string, number>();
  return times.map((phrase) => {
    const key = phrase.text.toLowerCase();
    const count = (seen.get(key) ?? 0) + 1;
    seen.set(key, count);
    return count > 1 ? { ...phrase, text: `${phrase.text} (${count})` } : phrase;
  });
}

function phrasesOf(reading: Reading, tokens: Placed[]): TimePhrase[] {
  const { text } = reading;
  const groups = groupTokens(tokens, reading.folded);
  const vague = linesWithVagueReminder(text);
  return groups.flatMap((group, index) => {
    const resolved = resolveTimePhrase(group, groups[index + 1]?.start ?? reading.folded.length, reading);
    if (!resolved) return [];
    const places = resolved.places.map((place) => ({
      start: reading.starts[place.start] ?? 0,
      end: reading.ends[place.end - 1] ?? text.length,
    }));
    const [start, end] = [places[0]?.start ?? 0, places.at(-1)?.end ?? 0];
    const comesAgain = places.some((place) => isRepeated(text, place.start, place.end));
    return {
      ...resolved,
      places,
      start,
      end,
      text: places.map((place) => text.slice(place.start, place.end)).join(' … '),
      ...(comesAgain && { doubtful: true }),
      ...(vague.has(text.lastIndexOf('\n', start) + 1) && { vagueReminder: true }),
    };
  });
}

/** Where they begin. Each line is looked through once, however many times it names. */
function linesWithVagueReminder(text: string): Set<number> {
  const begins = new Set<number>();
  for (const { 0: line, index } of text.matchAll(/[^\n]+/g)) {
    const reminder = findEarlyReminder(line);
    if (reminder && !reminder.minutes) begins.add(index);
  }
  return begins;
}
