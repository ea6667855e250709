// The days of languages without rules of their own, in the words of the platform's calendar. What is read here is sure only
// where it is spelled as the calendar does; anything else is no more than an offer.
import { once } from '../../once.ts';
import { escapeRegExp } from '../../text/escape.ts';
import { foldForMatching } from './fold-for-matching.ts';
import { type DayToken, dayAhead, type Read, type Reading, readDate, type Spelling } from './tokens.ts';

const languages = 'ar ca da es fr he hi id it ja ko nb nl pt ro sv th vi zh'.split(' ');
/** The ends of their names change: "sobota", "w sobotę". */
const inflected = 'bg cs el et fi hr hu lt lv pl ru sk sl sr tr uk'.split(' ');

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

/** By their folded spelling. */
class Words extends Map<string, Word> {
  /** "listopada" is November in Polish and October in Croatian. */
  add(spelled: string, value?: number, key = folded(spelled)): void {
    const differs = this.has(key) && this.get(key)?.value !== value;
    this.set(key, { spelled, value: differs ? undefined : value });
  }

  pattern(fits: (word: string) => boolean = () => true): string {
    const longestFirst = [...this.keys()].filter(fits).sort((a, b) => b.length - a.length);
    return `(?:${longestFirst.map(escapeRegExp).join('|')})`;
  }
}

const calendar = once(() => {
  const words = {
    days: new Words(),
    weekdays: new Words(),
    stems: new Words(),
    months: new Words(),
    short: new Words(),
    units: new Words(),
  };
  const dates = { timeZone: 'UTC', calendar: 'gregory', numberingSystem: 'latn' } as const;
  for (const language of [...languages, ...inflected]) {
    const relative = new Intl.RelativeTimeFormat(language, { numeric: 'auto' });
    for (const ahead of [0, 1, 2]) words.days.add(relative.format(ahead, 'day'), ahead);
    for (const unit of ['week', 'month'] as const) words.days.add(relative.format(1, unit));

    for (const unit of ['day', 'week', 'month', 'year']) {
      const amount = new Intl.NumberFormat(language, { style: 'unit', unit, unitDisplay: 'long' });
      for (const count of [1, 2, 5]) words.units.add(amount.format(count).replace(/\P{L}+/gu, ''));
    }

    const weekday = new Intl.DateTimeFormat(language, { ...dates, weekday: 'long' });
    const short = new Intl.DateTimeFormat(language, { ...dates, weekday: 'short' });
    for (let number = 0; number < 7; number++) {
      // 1 February 2026 was a Sunday.
      const name = folded(weekday.format(Date.UTC(2026, 1, 1 + number)));
      words.short.add(short.format(Date.UTC(2026, 1, 1 + number)).replace('.', ''));
      if (inflected.includes(language)) words.stems.add(name, number, name.replace(/(?<=.{5})[aeiyаеяηοα]$/u, ''));
      else if (name.length > 3) words.weekdays.add(name, number);
    }

    const date = new Intl.DateTimeFormat(language, { ...dates, day: 'numeric', month: 'long' });
    for (let number = 1; number <= 12; number++) {
      const parts = date.formatToParts(Date.UTC(2026, number - 1, 3)).filter(({ type }) => type !== 'literal');
      const name = parts.find(({ type }) => type === 'month')?.value.replace(/^d(?:e |['’])/, '') ?? '';
      if (/^\p{L}+$/u.test(name)) (parts[0]?.type === 'month' ? words.units : words.months).add(name, number);
    }
  }
  return words;
});

/** The rules for them, in the form of the others. */
export function rulesForOtherLanguages(): [pattern: string, read: Read][] {
  const { days, weekdays, stems, months, short, units } = calendar();
  const isUnspaced = (word: string) => new RegExp(unspaced, 'u').test(word);
  return [
    // demain, jutro; but not the Spanish "por la mañana"
    [`${start}(?<!${start}(?:la|esta)\\s)${days.pattern((word) => !isUnspaced(word))}${end}`, readDay],
    [days.pattern(isUnspaced), readDay],
    // 3 mars, 3 de marzo 2026
    [
      raw`${start}(?:(?:le|el|il|em|den|dia)\s+)?(?<day>\d{1,2})(?:\.|er|o|a|°)?\s+(?:d[eio]\s+|d['’])?` +
        raw`(?<month>${months.pattern()})${end}(?:\s+(?:de\s+)?(?<year>\d{4})${end})?`,
      readForeignDate,
    ],
    [
      raw`(?<!\d)(?<month>\d{1,2})\s*(?:月|${folded('월')})\s*(?<day>\d{1,2})\s*(?:日|号|${folded('일')})`,
      (groups, reading) => ofSpelling('exact', readDate(groups, reading)),
    ],
    [`${start}(?<name>${weekdays.pattern()})${end}`, readForeignWeekday(weekdays)],
    [raw`${start}(?<name>${stems.pattern()})\p{L}{0,3}${end}`, readForeignWeekday(stems)],
    // ven 15:30, za 3 dni, haftaya, március 3. 15:30
    [
      raw`${start}(?:${short.pattern((word) => word.length > 1)}\.?(?=\s+(?:\p{L}{1,3}\s+)?\d{1,2}[:h])|` +
        raw`(?<=\d\s+)${units.pattern()}${end}|${units.pattern((word) => word.length > 4)}\p{L}{0,3}${end})`,
      () => ({ kind: 'vague' }),
    ],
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
  const at = reading.folded.indexOf(month, place.start);
  const spelling = word && spellingOf(word, reading, at, at + month.length);
  if (!spelling) return undefined;
  if (word.value === undefined) return { kind: 'vague' };
  return ofSpelling(spelling, readDate({ ...groups, month: String(word.value) }, reading));
};

/** Never sure: it may come again, or be that of the week after: "chaque lundi", "w przyszły wtorek". */
const readForeignWeekday =
  (names: Words): Read =>
  ({ name = '' }) => {
    const weekday = names.get(name)?.value;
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
