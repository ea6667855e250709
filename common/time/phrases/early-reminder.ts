import { once } from '../../once.ts';
import { foldForMatching } from './fold-for-matching.ts';
import { amountWords, unitsInDays, unitsInMinutes } from './words.ts';

/** The wish to hear of something earlier than at its time: "remind me an hour before". */
interface EarlyReminder {
  /** Offsets of the words in the line; `end` is exclusive. */
  start: number;
  end: number;
  /** Absent when the words leave open how long before. */
  minutes?: number;
}

const raw = String.raw;
const before = '(?:before(?:hand)?|earlier|in advance|ahead|vor(?:her)?|davor|zuvor|fruher)(?![a-z])';

/** "Shortly", "in good time". In "remind me at 9 to call Ada before lunch" the last words are part of the matter. */
const howEarly = raw`(?:\s+(?!(?:to|at|on|that|um|am|an|dass)\s)[^\s\d,;.:!?]+){0,4}?`;

const patterns = once(() => {
  const anyOf = (words: Iterable<string>) => `(?:${[...words].join('|')})`;
  const unit = raw`(?<unit>${anyOf([...unitsInMinutes.keys(), ...unitsInDays.keys()])}|m)(?![a-z])`;
  const amount = raw`(?:(?<half>(?:eine\s+)?halbe|half\s+an)\s+|(?<number>\d+(?:[.,]\d+)?)\s*|(?<word>the|${anyOf(amountWords.keys())})\s+)`;
  const early = raw`${amount}${unit}\.?\s+${before}`;
  const joined = raw`(?<![a-z])(?:(?:and|und|with|mit|please|bitte|mich)\s+)*`;
  const english = raw`(?:remind\s+me|(?:an?\s+)?reminder)`;
  const german = raw`(?:erinner[en]?(?:\s+mich)?|(?:eine[rn]?\s+)?erinnerung)`;
  return [
    raw`${joined}(?:${english}|${german})\s+(?:(?:please|bitte|daran|of it|about it)\s+)*${early}`,
    raw`${joined}${early}\s+(?:(?:daran|bitte)\s+)*(?:${english}|erinner(?:n|ung))(?![a-z])`,
    raw`${joined}(?:remind\s+me|erinner[en]?\s+mich)${howEarly}\s+${before}(?!\s+\d)`,
  ].map((pattern) => new RegExp(pattern, 'u'));
});

export function findEarlyReminder(line: string): EarlyReminder | undefined {
  if (!/remind|erinner/i.test(line)) return undefined;
  const { folded, starts, ends } = foldForMatching(line);
  for (const pattern of patterns()) {
    const match = pattern.exec(folded);
    if (!match) continue;
    const last = match.index + match[0].length - 1;
    const place = { start: starts[match.index] ?? 0, end: ends[last] ?? line.length };
    return { ...place, minutes: minutesOf(match.groups ?? {}) };
  }
  return undefined;
}

function minutesOf({ half, number, word = '', unit = '' }: Partial<Record<string, string>>): number | undefined {
  const amount = half ? 0.5 : number ? Number(number.replace(',', '.')) : (amountWords.get(word) ?? 1);
  const each = unit === 'm' ? 1 : (unitsInMinutes.get(unit) ?? (unitsInDays.get(unit) ?? 0) * 24 * 60);
  return Math.round(amount * each) || undefined;
}
