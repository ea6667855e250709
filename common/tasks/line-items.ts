import { isDayOnly, type Timed } from '../time/day-start.ts';
import { parseTimePhrases, type TimePhrase } from '../time/phrases/parse-time-phrases.ts';
import { removeTimePhrase } from '../time/phrases/remove-time-phrase.ts';

export interface LineItem extends Timed {
  title: string;
}

/** What the person said about the time besides typing it. */
export interface TimeChoice {
  /** The text of the phrase they chose, and those of the phrases they turned off. */
  picked?: string;
  dropped?: readonly string[];
  /** The start of the calendar slot they clicked. */
  slotAt?: number;
}

export const slotMinutes = 30;

/** One item for each typed line. At most one time phrase of the whole text gives its line a time. */
export function lineItems(text: string, now: number, zone: string | undefined, choice: TimeChoice = {}): LineItem[] {
  const phrase = choosePhrase(parseTimePhrases(text, now, zone), choice);
  return [...text.matchAll(/[^\n]+/g)]
    .filter(([line]) => line.trim())
    .map(({ 0: line, index }) => {
      const own = phrase && phrase.start >= index && phrase.end <= index + line.length ? phrase : undefined;
      const rest = own && removeTimePhrase(line, { start: own.start - index, end: own.end - index });
      const title = rest || line.trim();
      if (choice.slotAt !== undefined) return { title, at: choice.slotAt, minutes: slotMinutes };
      if (!own) return { title };
      // Midnight without a length would read as the whole day.
      return !own.allDay && isDayOnly(own, zone) ? { title, at: own.at, minutes: slotMinutes } : { title, at: own.at };
    });
}

/**
 * A bare day is too often no deadline, so it counts only when picked. So does a time that comes again, since a to-do
 * comes once: without a time the line goes to the team, which can set a schedule. With `daysCount`, a day is meant.
 */
export function choosePhrase(
  phrases: TimePhrase[],
  { picked, dropped = [] }: TimeChoice,
  daysCount = false,
): TimePhrase | undefined {
  const is = (phrase: TimePhrase, text: string) => phrase.text.trim().toLowerCase() === text.trim().toLowerCase();
  if (picked !== undefined) return phrases.find((phrase) => is(phrase, picked));
  const [only, second] = phrases;
  const counts = only && !second && (daysCount || !only.allDay) && !only.repeats;
  return counts && !dropped.some((text) => is(only, text)) ? only : undefined;
}
