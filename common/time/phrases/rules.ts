import { once } from '../../once.ts';
import { rulesForOtherLanguages, unspaced } from './other-languages.ts';
import {
  type Placed,
  type Read,
  type Reading,
  readBesideHour,
  readClockTime,
  readDate,
  readDayOfMonth,
  readNearDay,
  readRelative,
  readSpan,
} from './tokens.ts';
import * as words from './words.ts';

const raw = String.raw;
const anyOf = (...lists: Iterable<string>[]) => `(?:${lists.flatMap((list) => [...list]).join('|')})`;

const start = raw`(?=\S)(?<![\p{L}\p{N}])`;
const end = raw`(?![\p{L}\p{N}])`;
const weekday = anyOf(words.weekdays.keys());
const germanWeekday = anyOf([...words.weekdays.keys()].filter((name) => !name.endsWith('day')));
const gluedPartOfDay = '(?:abend|nachmittag|nacht|morgen|vormittag|mittag)';
const partOfDay = anyOf(words.partOfDayWords);
const month = raw`(?<month>${anyOf(words.months.keys())})${end}\.?`;
const number = raw`(?<number>\d+(?:[.,]\d+)?)`;
const hour = raw`(?<hour>\d{1,2})`;
const hourWord = `(?<hour>${anyOf(words.hourWords.keys())})`;
const ordinal = '(?:st|nd|rd|th)';

/** The German "am" means "on the" when a day follows it. */
const germanAm = raw`am\s+(?:(?:${germanWeekday}${gluedPartOfDay}?|den|dem|ende|anfang|wochenende|morgen|${partOfDay}|\d)${end}|\d\d\.)`;
const marker = raw`(?<marker>uhr\s+(?<late>[0-5]\d|funfzehn|dreissig|funfundvierzig)(?=\s*(?:$|[\n,;:.!?)](?!\d)))|(?:uhr|o['’]?clock)${end}(?!-\p{L})|(?!${germanAm})[ap]\.?m${end}\.?)`;
/** "8 abends", "8 in the evening"; but "um 12 Mittag mit Max" is about a meal. */
const partOfDayAfter =
  raw`(?:\s+(?:(?:in\s+(?:the|der)|am|at)\s+)?(?<partOfDay>${partOfDay})${end}` +
  raw`(?:(?<=s|fruh|(?:the|der|am|at)\s+\p{L}+)|(?=\s*(?:$|[\n,;:.!?)]|(?:on|am)\s))))?`;
const clockTail = raw`(?:\s*${marker})?${partOfDayAfter}`;

/** An hour with optional minutes, and no more digits. */
export const hourAndMinutes = raw`${hour}(?:(?<separator>[:.])(?<minute>\d\d))?(?!\d|[:.,/]\d)`;

const fullHour = raw`(?<hour>\d{1,2}(?![:.]?\d)|${anyOf(words.hourWords.keys())})`;
const nextWeek = raw`(?:(?:nae?chste|kommende)[nr]?\s+woche|next\s+week)`;
const anyMonth = anyOf(words.months.keys());
/** Beside them, an hour or a weekday alone isn't that of today or this week. */
const vagueTimes = [
  raw`(?:weeks?|weekends?|months?|years?|wochen?(?:ende)?|monate?n?|jahre?n?|${anyMonth})`,
  raw`\d{1,2}-\d{1,2}-\d{4}`,
  words.feastDays,
  raw`(?:${words.feasts})(?=,?\s+(?:(?:at|um|ab|gegen)\s+)?\d)`,
];
const behindHour = /\d\s*(?:uhr|[ap]\.?m\.?)?,?\s+$/;
const besideHour = new RegExp(
  raw`^,?\s*(?:(?:at|um|ab|gegen|from|von)\s+)?(?:\d|(?:noon|midnight|hal[bf]|viertel|quarter|${[...words.hourWords.keys()].join('|')})${end})`,
  'u',
);
const fromWord = '(?:von|from|between|zwischen)';
const toWord = raw`(?:bis|to|[-–]|(?<=${start}${fromWord}\s[^\n]{1,12})(?:and|und))`;
const atWord = '(?:um|gegen|ab|at|by)';

const readClock: Read = (groups, { folded }, place) => readClockTime(groups, folded[place.end] === '.');

/** Whoever writes "/9:30" means the clock of 24 hours. */
const readSlashTime: Read = (groups) => {
  const clock = readClockTime(groups, false);
  return clock && { ...clock, open: clock.open && clock.minutes < 6 * 60 };
};

const readWeekday: Read = ({ prefix, before, after, name = '', glued = '' }) => ({
  kind: 'weekday',
  weekday: words.weekdays.get(name) ?? words.shortWeekdays.get(name) ?? 0,
  week: before || after ? 'after' : prefix ? (/^(diese|this)/.test(prefix) ? 'this' : 'next') : undefined,
  evening: words.eveningWords.includes(glued),
});

/**
 * A short weekday is one beside an hour, and where nothing else is meant: "Mo 9:30", "1pm Thu", "by wed". Elsewhere it may be:
 * "Fri dentist at 3pm". "Do homework" names no Thursday, and "Do 5 push-ups" hardly.
 */
const readShortWeekday: Read = (groups, reading, place) => {
  const { text, folded, starts, ends } = reading;
  const { prefix, name = '' } = groups;
  const before = folded.slice(Math.max(0, place.start - 10), place.start);
  const after = folded.slice(place.end, place.end + 40);
  if (prefix || /(?:^|\s)(?:on|by|until|till)\s+$/.test(before) || !(before + after).trim())
    return readWeekday(groups, reading, place);
  const isLower = /^\p{Ll}/u.test(text.slice(starts[place.start]));
  const rest = text.slice(ends[place.end - 1]);
  const isWord = /^(?:so|do)$/.test(name);
  if (isWord && (isLower || /^\s+(?!(?:um|gegen|ab|von)\s)\p{Ll}/u.test(rest))) return undefined;
  if (behindHour.test(before) && /^\s*(?:$|[\n,;])/.test(after)) return readWeekday(groups, reading, place);
  if (besideHour.test(after) && !(isWord && /^\s+\d+\s+(?!uhr)\p{L}/u.test(after))) {
    return {
      kind: 'weekday',
      weekday: words.shortWeekdays.get(name) ?? 0,
      short: true,
      doubtful: isWord && /^\s+\p{L}/u.test(rest),
    };
  }
  return isLower && !/^(?:tue|thu|fri)/.test(name) ? undefined : { kind: 'vague' };
};

/** A to-do has one day, so of several only the first is kept, as an offer. */
const readSeveralDays: Read = ({ name = '' }) => {
  const weekday = words.weekdays.get(name);
  return { kind: 'weekday', weekday: weekday ?? words.shortWeekdays.get(name) ?? 0, short: !weekday, doubtful: true };
};

const readTwelve: Read = ({ noon }) => ({ kind: 'clock', minutes: (noon ? 12 : 24) * 60, open: false, evening: false });

/** Of two matches over the same text, the earlier rule wins. */
const ruleTable: [pattern: string, read: Read][] = [
  // /15, /9:30
  [raw`(?<!\S)/${hour}(?::(?<minute>\d\d))?(?!\S)`, readSlashTime],
  // in 20 minutes, in einer halben Stunde, in 1h 30m, in an hour and a half
  [
    raw`${start}in\s+(?:${number}\s*|(?<word>${anyOf(words.amountWords.keys())})\s+)?` +
      raw`(?:(?<unit>${anyOf(words.unitsInMinutes.keys(), words.unitsInDays.keys())})|(?<half>halben?\s+stunde|half\s+an\s+hour))${end}` +
      raw`(?:\.?\s+(?:(?:and|und)\s+)?(?:(?<more>\d{1,2})\s*(?:m|mins?|minutes?|minuten)|(?<=and\s+)(?<halfMore>a\s+half))${end})?`,
    readRelative,
  ],
  // in 5m
  [raw`${start}in\s+${number}m${end}`, readRelative],
  // morgen, tonight; but not "guten Morgen" or "am Morgen", which is no reason to pass over "9 am tomorrow"
  [
    raw`${start}(?:(?=t|day)|(?<!${start}(?:guten|am|jeden|den|der|dem|im|diesen|einen|schonen)\s+))` +
      raw`(?:(?<today>heute\s+morgen|heute?|today|tonight|this\s+(?:morning|afternoon|evening))|(?<tomorrow>morgen|tomorrow|tom+or+ow|tmrw?)|ue?bermorgen|(?:the\s+)?day\s+after\s+tomorrow)${end}`,
    readNearDay,
  ],
  // nächsten Montag, Freitagabend
  [
    raw`${start}(?:(?<before>${nextWeek})\s+(?:(?:am|on)\s+)?|(?<prefix>(?:nae?chste|kommende|diese)[nmrs]?|next|this(?:\s+coming)?|coming)\s+)?` +
      raw`(?<name>${weekday})(?<glued>${gluedPartOfDay})?${end}(?<after>\s+(?:(?:in\s+der|of)\s+)?${nextWeek}${end})?`,
    readWeekday,
  ],
  // Mo-Fr, Monday and Thursday
  [`${start}${words.severalWeekdays}${end}`, readSeveralDays],
  // next month, am Wochenende, im Mai, Silvester um 20 Uhr: no day can be made of them
  [`${start}(?:${vagueTimes.join('|')})${end}`, () => ({ kind: 'vague' })],
  // Mo 9:30, Fr, 3.5., next fri
  [raw`${start}(?:(?<prefix>next|this)\s+)?(?<name>${anyOf(words.shortWeekdays.keys())})${end}\.?`, readShortWeekday],
  // 3.5., 3.5.2026
  [raw`${start}(?<!\.|version\s+)(?<day>\d{1,2})\.(?<month>\d{1,2})\.(?<year>\d{4}|\d\d)?(?!\d|\.\d)`, readDate],
  // 14/3, 3/14; but neither "24/7" nor "1/2 cup", and what may be either is no day
  [
    raw`${start}(?<!/)(?!24/7)(?<one>\d{1,2})/(?<other>\d{1,2})(?:/(?<year>\d{4}|\d\d))?(?![\d/])`,
    ({ one, other, year }, reading, place) => {
      const isOpen = one !== other && Number(one) <= 12 && Number(other) <= 12;
      if (isOpen && /^\s+(?!at|um|with|mit)\p{L}/u.test(reading.folded.slice(place.end))) return undefined;
      const [day, month] = Number(other) > 12 ? [other, one] : [one, other];
      return isOpen ? { kind: 'vague' } : readDate({ day, month, year }, reading);
    },
  ],
  // am 3.3 um 10
  [raw`(?<=${start}(?:am|den|zum|vom|bis)\s+)(?<day>\d{1,2})\.(?<month>\d{1,2})(?![\d.:])(?!\s*uhr)`, readDate],
  // am 14. um 10
  [
    raw`(?<=${start}(?:am|den|zum)\s+)(?<day>\d{1,2})\.(?=\s*(?:$|[\n,;:!?)]|(?:um|gegen|ab|von)\s|\d))(?!\d)`,
    readDayOfMonth,
  ],
  // the 15th at 3pm, on the 3rd
  [
    raw`${start}the\s+(?<day>\d{1,2})${ordinal}(?=\s*(?:$|[\n,;:!?)]|\.(?!\d)|(?:at|from|by|around)\s|\d))|` +
      raw`(?<=(?:^|\n)\s*on\s+)the\s+(?<first>\d{1,2})${ordinal}${end}`,
    ({ day, first }, reading) => readDayOfMonth({ day: day ?? first }, reading),
  ],
  // 2026-05-03, 2026/05/03
  [raw`(?<![\d./-])(?<year>\d{4})[-/](?<month>\d\d)[-/](?<day>\d\d)(?!\d)`, readDate],
  // 5. Mai 2026, 5th of May
  [raw`${start}(?<day>\d{1,2})(?:\.|${ordinal})?\s+(?:of\s+)?${month}(?:\s+(?<year>\d{4})${end})?`, readDate],
  // May 5, 2026
  [raw`${start}${month}\s+(?<day>\d{1,2})${ordinal}?(?:,?\s+(?<year>\d{4}))?${end}`, readDate],
  // von 14 bis 16 Uhr, 2-4pm, 9am-1pm
  [
    raw`${start}(?<![:.,])(?:${fromWord}\s+)?${hour}(?::(?<minute>\d\d))?(?:\s*(?:uhr|(?<half>[ap])\.?m\.?))?\s*${toWord}\s*` +
      raw`(?<endHour>\d{1,2})(?:[:.](?<endMinute>\d\d))?\s*${marker}${partOfDayAfter}`,
    readSpan,
  ],
  // 10:00-12:00, from 9 to 5
  [
    raw`${start}(?<![:.,])(?:${fromWord}\s+|(?=\d+:))${hour}(?::(?<minute>\d\d))?\s*${toWord}\s*` +
      raw`(?<endHour>\d{1,2})(?::(?<endMinute>\d\d))?(?![\d.:]*\d|\.?\s+${anyMonth})`,
    readSpan,
  ],
  // noon, at midnight
  [raw`${start}(?:(?:at|um|gegen|by)\s+)?(?:(?<noon>noon|midday)|midnight|mitternacht)${end}`, readTwelve],
  // halb sechs, drei viertel acht, half past five
  [
    raw`${start}(?:${atWord}\s+)?(?:(?<part>halb|drei\s*viertel|half(?=\s+past))(?:\s+(?<side>past))?)\s+${fullHour}${clockTail}${end}`,
    readBesideHour,
  ],
  // Viertel nach drei, um zehn vor acht, quarter to nine
  [
    raw`${start}(?:(?:${atWord}\s+)?(?:a\s+)?(?:viertel|quarter)|${atWord}\s+(?<count>${anyOf(words.minutesBesideHour.keys())}))` +
      raw`\s+(?<side>vor|nach|to|past)\s+${fullHour}${clockTail}${end}`,
    readBesideHour,
  ],
  // um 10, at 9.30 pm, @ 12; but "ab 5. Mai" is a date
  [
    raw`${start}(?:(?:um|(?:at\s+)?around|at|gegen|ab(?!\s+\d+\.\s+${anyMonth}${end}))\s+|@\s*)${hourAndMinutes}${clockTail}${end}`,
    readClock,
  ],
  // 15:30, also behind the T of an ISO date
  [raw`(?<![\d:.,])(?:(?<!\p{L})|(?<=\dt|${unspaced}))${hour}:(?<minute>\d\d)(?!\d|:\d)${clockTail}`, readClock],
  // 3pm, 9.30 Uhr
  [raw`${start}(?<![:.,])${hour}(?:(?<separator>\.)(?<minute>\d\d))?\s*${marker}${partOfDayAfter}`, readClock],
  // drei Uhr, at three o'clock
  [raw`${start}(?:(?:um|gegen|at)\s+)?${hourWord}\s+${marker}${partOfDayAfter}`, readClock],
  // um drei
  [raw`${start}(?:um|gegen|at)\s+${hourWord}${end}${clockTail}`, readClock],
  // "The 15th", "am 15.", of something or of a month
  [raw`${start}(?:\d{1,2}${ordinal}${end}|(?<=(?:am|den|zum)\s+)\d{1,2}\.(?!\d))`, () => ({ kind: 'vague' })],
];

const rules = once(() =>
  [...ruleTable, ...rulesForOtherLanguages()].map(([pattern, read]) => ({ pattern: new RegExp(pattern, 'gu'), read })),
);

/** In text order. Of overlapping tokens the earlier stays, then the longer. */
export function findTokens(reading: Reading): Placed[] {
  const found = rules().flatMap(({ pattern, read }) =>
    [...reading.folded.matchAll(pattern)].flatMap((match) => {
      const place = { start: match.index, end: match.index + match[0].length };
      const token = read(match.groups ?? {}, reading, place);
      return token ? { ...token, ...place } : [];
    }),
  );
  const kept: Placed[] = [];
  for (const token of found.sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (token.start >= (kept.at(-1)?.end ?? 0)) kept.push(token);
  }
  return kept;
}
