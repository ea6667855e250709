// The days of languages without rules of their own, in the words of the platform's calendar. What is read here is sure only
// where it is spelled as the calendar does; anything else is no more than an offer.
import { once } from '../../once.ts';
import { foldForMatching } from './fold-for-matching.ts';
import { type DayToken, dayAhead, type Read, type Reading, readDate, type Spelling } from './tokens.ts';

const languages =
  'ar bg ca cs da el es et fi fr he hi hr hu id it ja ko lt lv nb nl pl pt ro ru sk sl sr sv th tr uk vi zh';

/** What leads up to an hour there: "demain à 15:30", "mañana a las 4". */
export const hourLeads = new Set(
  folded('a à às las los la alle ore o ob om kl klo u v в о у saat kello στις الساعة ב בשעה の').split(' '),
);

interface Word {
  spelled: string;
  /** Days from today, a weekday or a month; nothing when languages differ, or when it names no day. */
  value?: number;
}

const raw = String.raw;
const start = raw`(?<![\p{L}\p{N}])`;
const end = raw`(?![\p{L}\p{N}])`;
/** Letters of scripts that have no spaces between words. */
export const unspaced = raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]`;
/** "15:30'da", "15:30に" */
export const hourEnding = new RegExp(raw`^(?:['’]\p{L}{1,3}${end}|に|から|の)`, 'u');

const calendar = once(() => {
  const [days, weekdays, months] = [new Map<string, Word>(), new Map<string, Word>(), new Map<string, Word>()];
  const add = (words: Map<string, Word>, spelled: string, value?: number, key = folded(spelled)) => {
    // "listopada" is November in Polish and October in Croatian.
    const differs = words.has(key) && words.get(key)?.value !== value;
    words.set(key, { spelled, value: differs ? undefined : value });
  };
  const dates = { timeZone: 'UTC', calendar: 'gregory', numberingSystem: 'latn' } as const;
  for (const language of languages.split(' ')) {
    const relative = new Intl.RelativeTimeFormat(language, { numeric: 'auto' });
    for (const ahead of [0, 1, 2]) add(days, relative.format(ahead, 'day'), ahead);
    for (const unit of ['week', 'month'] as const) add(days, relative.format(1, unit));
    const weekday = new Intl.DateTimeFormat(language, { ...dates, weekday: 'long' });
    for (let number = 0; number < 7; number++) {
      // 1 February 2026 was a Sunday. Its last letter may change: "sobota", "w sobotę".
      const name = weekday.format(Date.UTC(2026, 1, 1 + number));
      if (name.length > 3) add(weekdays, name, number, folded(name).slice(0, Math.max(4, name.length - 1)));
    }
    const month = new Intl.DateTimeFormat(language, { ...dates, day: 'numeric', month: 'long' });
    for (let number = 1; number <= 12; number++) {
      const parts = month.formatToParts(Date.UTC(2026, number - 1, 3));
      const name = parts.find(({ type }) => type === 'month')?.value.replace(/^d(?:e |['’])/, '') ?? '';
      if (/^\p{L}+$/u.test(name)) add(months, name, number);
    }
  }
  return { days, weekdays, months };
});

/** The rules for them, in the form of the others. */
export function rulesForOtherLanguages(): [pattern: string, read: Read][] {
  const { days, weekdays, months } = calendar();
  const anyOf = (words: Iterable<string>) => [...words].sort((a, b) => b.length - a.length).join('|');
  const isUnspaced = new RegExp(unspaced, 'u');
  const spaced = [...days.keys()].filter((word) => !isUnspaced.test(word));
  const month = `(?<month>${anyOf(months.keys())})${end}`;
  const year = raw`(?:\s+(?:de\s+)?(?<year>\d{4})${end})?`;
  return [
    // demain, jutro; but not the Spanish "por la mañana"
    [`${start}(?<!${start}(?:la|esta)\\s)(?:${anyOf(spaced)})${end}`, readDay],
    [anyOf([...days.keys()].filter((word) => isUnspaced.test(word))), readDay],
    // 3 mars, 3 de marzo, március 3.
    [
      raw`${start}(?:(?:le|el|il|em|den|dia)\s+)?(?<day>\d{1,2})(?:\.|er|o|a|°)?\s+(?:d[eio]\s+|d['’])?${month}${year}`,
      readForeignDate,
    ],
    [raw`${start}${month}\s+(?<day>\d{1,2})(?![\d:])`, readForeignDate],
    [
      raw`(?<!\d)(?<month>\d{1,2})\s*(?:月|${folded('월')})\s*(?<day>\d{1,2})\s*(?:日|号|${folded('일')})`,
      readForeignDate,
    ],
    [raw`${start}(?<name>${anyOf(weekdays.keys())})\p{L}{0,3}${end}`, readForeignWeekday],
  ];
}

const readDay: Read = (_, reading, { start, end }) => {
  const word = calendar().days.get(reading.folded.slice(start, end));
  const foreign = word && spellingOf(word, reading, start, end);
  if (!foreign) return undefined;
  return word.value === undefined ? { kind: 'vague' } : { ...dayAhead(word.value, reading), foreign };
};

const readForeignDate: Read = (groups, reading, place) => {
  const { month = '' } = groups;
  const word = calendar().months.get(month);
  if (!word) return ofSpelling('exact', readDate(groups, reading));
  const at = reading.folded.indexOf(month, place.start);
  const spelling = spellingOf(word, reading, at, at + month.length);
  if (!spelling) return undefined;
  return word.value === undefined
    ? { kind: 'vague' }
    : ofSpelling(spelling, readDate({ ...groups, month: String(word.value) }, reading));
};

/** It may come again, or be that of the week after: "chaque lundi", "w przyszły wtorek". */
const readForeignWeekday: Read = ({ name = '' }) => {
  const weekday = calendar().weekdays.get(name)?.value;
  return weekday === undefined ? { kind: 'vague' } : { kind: 'weekday', weekday, foreign: 'like' };
};

function ofSpelling(foreign: Spelling, day: DayToken | undefined): DayToken | undefined {
  return day && { ...day, foreign };
}

/** Nothing for a name: "Call the Maine office" is not the Romanian "mâine". */
function spellingOf({ spelled }: Word, { text, starts, ends }: Reading, start: number, end: number) {
  const [from = 0, to] = [starts[start], ends[end - 1]];
  const written = text.slice(from, to).replace('’', "'").normalize('NFC');
  const wanted = spelled.replace('’', "'");
  const isFirst = !text.slice(text.lastIndexOf('\n', from - 1) + 1, from).trim();
  if (written === wanted || written === wanted.toLowerCase()) return 'exact';
  if (isFirst && written.toLowerCase() === wanted.toLowerCase()) return 'exact';
  if (!/\p{Script=Latin}/u.test(written)) return 'exact';
  return isFirst || !/^\p{Lu}/u.test(written) ? 'like' : undefined;
}

function folded(text: string): string {
  return foldForMatching(text).folded.trim();
}
