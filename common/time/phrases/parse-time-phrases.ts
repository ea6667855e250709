import { localParts } from '../local-time.ts';
import { findEarlyReminder } from './early-reminder.ts';
import { foldForMatching } from './fold-for-matching.ts';
import { isRepeated } from './is-repeated.ts';
import { resolveTimePhrase } from './resolve-time-phrase.ts';
import { findTokens } from './rules.ts';
import { groupTokens } from './token-groups.ts';

export interface TimePhrase {
  /** Offsets in the given text; `end` is exclusive. */
  start: number;
  end: number;
  text: string;
  at: number;
  /** How long it lasts, when its end was said too. */
  minutes?: number;
  /** A day without a clock time: `at` is its local midnight. */
  allDay?: true;
  /** Relative to now, as "in 20 minutes". */
  fromNow?: true;
  /** Said of a time that comes again, as in "every Monday at 9"; `at` is the first. */
  repeats?: true;
  /** Its line asks for a reminder before it, without a length of time that could be read. */
  vagueReminder?: true;
}

/** The times that a German or English text names, in text order, as seen from `now` in the zone. */
export function parseTimePhrases(text: string, now: number, zone: string | undefined): TimePhrase[] {
  const reading = { ...foldForMatching(text), text, now, zone, today: localParts(now, zone) };
  const groups = groupTokens(findTokens(reading), reading.folded);
  const vague = linesWithVagueReminder(text);
  return groups.flatMap((group, index) => {
    const resolved = resolveTimePhrase(group, groups[index + 1]?.start ?? reading.folded.length, reading);
    if (!resolved) return [];
    const start = reading.starts[group.start] ?? 0;
    const end = reading.ends[resolved.end - 1] ?? text.length;
    const phrase = { ...resolved, start, end, text: text.slice(start, end) };
    return {
      ...phrase,
      ...(isRepeated(text, start, end) && { repeats: true }),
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
