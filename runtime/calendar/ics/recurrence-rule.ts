import { dayMs } from '../../../common/time/durations.ts';
import { type IcsTime, parseIcsTime } from './ics-time.ts';

const frequencies = ['DAILY', 'WEEKLY', 'MONTHLY', 'YEARLY'] as const;
const dayCodes = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];
const maxInterval = 1000;
const yearMs = 366 * dayMs;
/** Longer than any real rule. */
const maxLength = 5000;

export interface RuleDay {
  /** 0 is Sunday. */
  day: number;
  /** The n-th of its period; a negative one counts from the end. */
  n?: number;
}

export interface RecurrenceRule {
  freq: (typeof frequencies)[number];
  interval: number;
  /** How many occurrences the series has, the start among them. */
  count?: number;
  /** The last instant at which one may start. */
  until?: number;
  byDay?: RuleDay[];
  byMonthDay?: number[];
  byMonth?: number[];
  /** Which of the days that the rest names in a period, counted from its begin or, below 0, from its end. */
  bySetPos?: number[];
  /** The first day of the week, which counts when weeks are left out. */
  wkst: number;
}

/**
 * Nothing for a rule that is broken or that says more than is understood here, such as BYWEEKNO: guessing would put
 * appointments on wrong days.
 */
export function parseRecurrenceRule(text: string, start: IcsTime): RecurrenceRule | undefined {
  if (text.length > maxLength) return undefined;
  const rule: Partial<RecurrenceRule> = {};
  for (const [key, value] of rulePairs(text)) {
    const read = Object.hasOwn(readers, key) ? readers[key] : undefined;
    const part = read?.(value, start);
    if (!part) return undefined;
    Object.assign(rule, part);
  }
  const { freq, interval = 1, wkst = 1 } = rule;
  return freq && { ...rule, freq, interval, wkst };
}

/** Whether an event repeats in a way that is not understood here, and may still do so after `from`. */
export function repeatsUnclearly(text: string, start: IcsTime, from: number): boolean {
  if (parseRecurrenceRule(text, start)) return false;
  const pairs = rulePairs(text.slice(0, maxLength));
  const until = lastInstant(pairs.get('UNTIL') ?? '', start);
  const count = wholeNumber(pairs.get('COUNT') ?? '', 1, Number.MAX_SAFE_INTEGER);
  const interval = wholeNumber(pairs.get('INTERVAL') ?? '', 1, Number.MAX_SAFE_INTEGER) ?? 1;
  // Nothing repeats less often than yearly.
  const last = count === undefined ? Number.POSITIVE_INFINITY : start.at + count * interval * yearMs;
  return Math.min(until ?? last, last) >= from;
}

const readers: Record<string, (value: string, start: IcsTime) => Partial<RecurrenceRule> | undefined> = {
  FREQ(value) {
    const freq = frequencies.find((name) => name === value);
    return freq && { freq };
  },
  INTERVAL(value) {
    const interval = wholeNumber(value, 1, maxInterval);
    return interval ? { interval } : undefined;
  },
  COUNT(value) {
    const count = wholeNumber(value, 1, Number.MAX_SAFE_INTEGER);
    return count ? { count } : undefined;
  },
  UNTIL(value, start) {
    const until = lastInstant(value, start);
    return until === undefined ? undefined : { until };
  },
  BYDAY(value) {
    const byDay = allOf(value, ruleDay);
    return byDay && { byDay };
  },
  BYMONTHDAY(value) {
    const byMonthDay = allOf(value, (item) => wholeNumber(item, -31, 31) || undefined);
    return byMonthDay && { byMonthDay };
  },
  BYMONTH(value) {
    const byMonth = allOf(value, (item) => wholeNumber(item, 1, 12));
    return byMonth && { byMonth };
  },
  BYSETPOS(value) {
    const bySetPos = allOf(value, (item) => wholeNumber(item, -366, 366) || undefined);
    return bySetPos && { bySetPos };
  },
  // Some programs repeat the start's own time there. More times a day than that one are not understood.
  BYHOUR: (value, { seconds }) => sameClock(value, Math.floor(seconds / 3600)),
  BYMINUTE: (value, { seconds }) => sameClock(value, Math.floor(seconds / 60) % 60),
  BYSECOND: (value, { seconds }) => sameClock(value, seconds % 60),
  WKST(value) {
    const wkst = dayCodes.indexOf(value.trim());
    return wkst < 0 ? undefined : { wkst };
  },
};

function sameClock(value: string, own: number): Partial<RecurrenceRule> | undefined {
  return wholeNumber(value, 0, 60) === own ? {} : undefined;
}

function rulePairs(text: string): Map<string, string> {
  const parts = text
    .replace(/^RRULE:/i, '')
    .toUpperCase()
    .split(';');
  return new Map(
    parts.flatMap((part) => {
      const equals = part.indexOf('=');
      return equals > 0 ? [[part.slice(0, equals), part.slice(equals + 1)]] : [];
    }),
  );
}

/** A date counts to its end. Of an all-day series, some programs write the last date as midnight in UTC. */
function lastInstant(value: string, start: IcsTime): number | undefined {
  const text = start.allDay ? value.replace(/T000000Z$/, '') : value;
  const until = parseIcsTime(text, new Map(), start.tz);
  return until && until.at + (until.allDay && !start.allDay ? dayMs - 1 : 0);
}

function ruleDay(text: string): RuleDay | undefined {
  const [, n, code = ''] = /^([+-]?\d{1,2})?([A-Z]{2})$/.exec(text) ?? [];
  const day = dayCodes.indexOf(code);
  if (day < 0) return undefined;
  if (n === undefined) return { day };
  const place = wholeNumber(n, -53, 53);
  return place ? { day, n: place } : undefined;
}

/** Nothing when one item of the list is unreadable. */
function allOf<Item>(value: string, read: (item: string) => Item | undefined): Item[] | undefined {
  const items = value.split(',').map((item) => read(item.trim()));
  return items.includes(undefined) ? undefined : (items as Item[]);
}

function wholeNumber(text: string, min: number, max: number): number | undefined {
  const number = /^[+-]?\d+$/.test(text.trim()) ? Number(text) : Number.NaN;
  return number >= min && number <= max ? number : undefined;
}
