import { hourLeads } from './other-languages.ts';
import { aroundOf, isDated, isForeign, type Stretch, type TokenGroup } from './token-groups.ts';
import type { ClockToken, DayToken, Reading, WeekdayToken } from './tokens.ts';

/** A phrase, with offsets in the folded text. */
export interface Said {
  group: TokenGroup;
  places: Stretch[];
  /** The words of all places. */
  words: string;
  day?: DayToken | WeekdayToken;
  clock?: ClockToken;
  /** Its hour is a bare number behind a day, and may count what follows: "Fr 3 Pakete". */
  mayCount?: boolean;
}

const raw = String.raw;
const anyOf = (...lists: string[]) => `(?:${lists.flatMap((list) => list.split(' ')).join('|')})`;
const [start, end] = [raw`(?<!\p{L})`, raw`(?!\p{L})`];

/** What comes next is part of the matter: "the 15:30 train", "a table for 7pm", "ask if 3pm works", "the last Friday". */
const leads = anyOf(
  raw`the my our your his her their de[rnms] die das vom zum mein\p{L}* unser\p{L}* mrs?\.? ms\.? frau herrn?`,
  'is are ist sind moved changed verschoben than about if whether ob before after vor nach',
  raw`last second third letzte\p{L}? zweite\p{L}? dritte\p{L}? ue?bernae?chste\p{L}?`,
);
const leadsToMatter = new RegExp(
  // "12-18 July" is no single day.
  raw`\d\.?\s*(?:[-–]|bis|to)\s*$|${start}(?:${leads}|(?<=\S\s+)(?:an?|to|auf|from|until|till|(?:for|fur)(?:\s+\p{L}+){0,3}))\s+$`,
  'u',
);
/** The time may be that of something else than what is to be done. The phrase ends at "•". */
const otherMatter = new RegExp(
  [
    // Tell Ann the show starts at 8pm
    raw`^\W*(?:(?:please|bitte)\s+)?(?:${anyOf('tell ask let inform reply sage? frage? antworte?')}|remind(?!\s+me)|erinnere?(?!\s+(?:mich|uns|bitte)))${end}`,
    raw`${start}(?:that|if|whether|when|dass|ob|wann)\s.*•`,
    // Cancel dinner at 7pm
    `${start}${anyOf('cancel reschedule postpone move confirm schedule arrange invite tickets?', 'umbuchen absagen verschieben verlegen stornieren bestatigen vereinbaren einladen')}${end}`,
    // Book a table at 7pm, Tisch um 19 Uhr reservieren; but "book the venue at 2pm" may be done then
    raw`^(?=.*${start}(?:book|reserv|buch)).*${start}${anyOf('tables? trains? flights? taxi hotel tisch zug flug')}${end}`,
    // Send the link 5 minutes before the call at 3pm; but "remind me 5 minutes before" is read
    raw`(?<!\p{L})(?=[dhmstw])(?<!(?:me|reminder|mich|erinnerung)\s+(?:half\s+)?\S+\s*)${anyOf('minutes? mins? hours? days? weeks? minuten stunden? tage? wochen?')}\s+(?:before|after|vor|nach)\s.*•`,
  ].join('|'),
  'u',
);
const asksForReminder = /(?:me|reminder|mich|erinnerung)\s+(?:half\s+)?\S+\s*\p{L}+\.?\s+(?:before|vor)\s+\p{L}+\s+$/u;
const beginsMatter = /^[^\p{L}\p{N}]*(?:(?:on|am|den|by|bis)\s+)?$/u;
/** The matter ends there, or goes on with something about it: "at 10 with Ann", but neither "at 10 Downing Street" nor "at 8 and 20". */
export const freeAfter =
  /^\s*(?:$|[,;:!?)](?!\d|\s*\d+(?:,|\s+(?:and|und|or|oder)\s|\s*$))|\.(?![\p{L}\d])|[–—-](?![\p{L}\d])|(?:please|bitte)(?!\p{L})|(?:with|mit|bei|in|im|at|on|to|for|from|an|auf|nach|vo[nm]|zu[mr]?|wegen|and|und)\s+(?!\d))/u;
const german = new RegExp(
  raw`${start}${anyOf(raw`um gegen ab uhr heute? (?:ue?ber)?morgen mittwoch \p{L}+tag mo di mi do fr sa so`)}${end}|\d\.\d+\.`,
  'u',
);
const otherScript = /(?!\p{Script=Latin})\p{L}/u;

export function isGerman(words: string): boolean {
  return german.test(words);
}

/** Whether its words may belong to the matter, or lack a part that stands beside them and wasn't read. */
export function isDoubtful(said: Said, reading: Reading): boolean {
  const { group, places, words, day, mayCount } = said;
  if (mayCount || (day?.kind === 'weekday' && day.doubtful)) return true;
  if (group.besideVague && day?.kind !== 'day') return true;
  // "Spielzeug ab 3", "read pages from 10 to 20"
  if (!day && /^(?:ab|from|von|between|zwischen)\s[\d\s\p{L}-]+$/u.test(words) && !/uhr|[ap]m$/.test(words))
    return true;
  if (isOfOtherMatter(places, reading) || (!day && isAbroad(said, reading))) return true;
  return !places.every((place) => standsFree(place, said, reading));
}

export function isOfOtherMatter(places: Stretch[], { folded }: Reading): boolean {
  const last = places.at(-1);
  return last !== undefined && otherMatter.test(aroundOf(last, folded).join('•'));
}

/** A day may stand there in words of a language that isn't read: "Riunione fra tre giorni alle 15:30". */
function isAbroad({ group, words }: Said, { folded }: Reading): boolean {
  const [before, after] = aroundOf(group, folded);
  const lead = /(\p{L}+)[\s-]*$/u.exec(before)?.[1] ?? '';
  return /^\d{1,2}:\d\d$/.test(words) && (hourLeads.has(lead) || otherScript.test(before + after));
}

function standsFree(place: Stretch, { day, clock, words }: Said, { folded, text, ends }: Reading): boolean {
  const [before, after] = aroundOf(place, folded);
  if (asksForReminder.test(before)) return true;
  const isDateLed = day && isDated(day) && /(?<!\p{L})(?:den|the)\s+$/u.test(before);
  if ((leadsToMatter.test(before) && !isDateLed) || /^['’-]\p{L}/u.test(after)) return false;
  // "Samstag 9 Markt", "15 Uhr 12 Eier kaufen", "2 days before the fair on 5 May"
  if (/^\s*\d/.test(after) || (!clock && /\s(?:before|vor)\s/.test(before))) return false;
  if (freeAfter.test(after)) return !(day && isForeign(day) && day.foreign === 'like');
  // "Jutro o 8:30 wieczorem"
  if (day && isForeign(day)) return day.foreign === 'exact' && clock?.open === false && beginsMatter.test(before);
  if (beginsMatter.test(before)) return true;
  // The German verb comes last: "Mama um 9 anrufen", but not "Preis um 5 Euro senken".
  // "Zimmer 12.3. buchen"
  if (/^\d+\.\d+\.$/.test(words) && !/(?:am|bis|den|zum)\s+$/.test(before)) return false;
  const isBare = /^(?:um|gegen)\s+\d{1,2}$/.test(folded.slice(place.start, place.end));
  const at = ends[place.end - 1] ?? 0;
  const [rest = ''] = text.slice(at, at + after.length).split('\n');
  return isGerman(words) && (isBare ? /^\s+\p{Ll}+n$/u : /\s\p{Ll}+n$/u).test(rest.trimEnd());
}
