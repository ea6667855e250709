import { hourLeads } from './other-languages.ts';
import { isForeign, type Place, type TokenGroup } from './token-groups.ts';
import type { ClockToken, DayToken, Reading, WeekdayToken } from './tokens.ts';

/** A phrase, with offsets in the folded text. */
export interface Said {
  group: TokenGroup;
  places: Place[];
  /** The words of all places. */
  words: string;
  day?: DayToken | WeekdayToken;
  clock?: ClockToken;
  /** No word says on which side of noon its hour is. `guessed`: it was put after noon, since the other is hardly meant. */
  half?: 'open' | 'guessed';
  /** Its hour is a bare number behind a day, and may count what follows: "Fr 3 Pakete". */
  mayCount?: boolean;
}

const charsAround = 60;
/** What comes next is part of the matter: "the 15:30 train", "move it to 4pm", "ask if 3pm works". */
const leadsToMatter =
  /(?<!\p{L})(?:the|an?|my|our|your|his|her|their|de[rnms]|die|das|vom|zum|mein\p{L}*|unser\p{L}*|moved?|changed?|rescheduled?|to|auf|if|whether|ob|before|after|vor|nach)\s+$/u;
const asksForReminder = /(?:remind|erinner).*\s(?:before|vor)\s+\p{L}+\s+$/u;
const anotherHour = /^\s*(?:,|&|\/|and|und|or|oder)\s*\d{1,2}(?:\s*(?:uhr|$)|:\d\d)/;
const otherScript = /(?!\p{Script=Latin})\p{L}/u;

/** Whether its words may belong to the matter, or lack a part that stands beside them and wasn't read. */
export function isDoubtful(said: Said, reading: Reading): boolean {
  const { group, day, clock, words, places, mayCount } = said;
  const { folded, text, ends } = reading;
  if (mayCount || (day?.kind === 'weekday' && day.several)) return true;
  if (day && isForeign(day)) return isDoubtfulAbroad(said, reading);
  // "at 8 and 20"
  if (clock && anotherHour.test(folded.slice(group.end, group.end + charsAround))) return true;
  // "Friday's report at 3pm"
  if (places.some(({ end }) => /^['’]s(?!\p{L})/u.test(folded.slice(end, end + 3)))) return true;

  const place = places.find(({ start, end }) => /\d/.test(folded.slice(start, end))) ?? group;
  const [before, after] = aroundOf(place, folded);
  const isWithDate = day?.kind === 'day' && places.length === 1;
  if (!isWithDate && leadsToMatter.test(before) && !asksForReminder.test(before)) return true;
  if (!clock) return false;
  if (!day && /^\d{1,2}:\d\d$/.test(words) && isAbroad(before, after)) return true;
  // "Coffee at 10 Corks", where nothing before it or a day beside it would make it a time.
  const isBareNumber = /(?:^|\s)(?:um|at|gegen|ab)\s+\d{1,2}$/.test(folded.slice(place.start, place.end));
  const isLed = !before.trim() || (day && places.length === 1);
  return isBareNumber && !isLed && /^\s+\p{Lu}/u.test(text.slice(ends[place.end - 1]));
}

/** What stands before and behind a place in its line, as far as it can matter. */
export function aroundOf({ start, end }: Place, folded: string): [before: string, after: string] {
  const [before = ''] = folded
    .slice(Math.max(0, start - charsAround), start)
    .split('\n')
    .slice(-1);
  const [after = ''] = folded.slice(end, end + charsAround).split('\n');
  return [before, after];
}

/** A day was read there, but not what may stand beside its hour: "8:30 de la noche". */
function isDoubtfulAbroad({ day, clock, half, places }: Said, { folded }: Reading): boolean {
  if (day?.kind !== 'day' || day.foreign === 'like' || half === 'guessed') return true;
  const [before, after] = aroundOf({ start: places[0]?.start ?? 0, end: places.at(-1)?.end ?? 0 }, folded);
  if (!clock) return /\d/.test(before + after);
  return half === 'open' && (places.length > 1 || /^[\s,]*\p{L}/u.test(after));
}

/** A day may stand there in words of a language that isn't read. */
function isAbroad(before: string, after: string): boolean {
  const lead = /(\p{L}+)[\s-]*$/u.exec(before)?.[1] ?? '';
  return hourLeads.has(lead) || otherScript.test(before + after);
}
