import { ordinal } from '../text/ordinal.ts';
import { listText } from '../text/present-texts.ts';
import { hoursAndMinutes } from '../time/durations.ts';
import { shortWeekdayNames, weekdayNames, weekdays } from '../time/week.ts';

const months = 'January February March April May June July August September October November December'.split(' ');
const dayMinutes = 24 * 60;
const mostTimesNamed = 4;

interface MonthDay {
  value: string;
  /** "on the … of every month" */
  name: string;
  /** The last three fields of its cron rule, in which `croner` also reads L (last), W (nearest working day) and #. */
  cron: string;
}

/** The days that one can pick for every month: those that each of them has, and its last. */
export const monthDays: readonly MonthDay[] = [
  ...Array.from({ length: 28 }, (_, day) => `${day + 1}`).map((value) => ({
    value,
    name: ordinal(Number(value)),
    cron: `${value} * *`,
  })),
  { value: 'L', name: 'last day', cron: 'L * *' },
];

/** "every weekday" for a time of day, "on weekdays" for an interval. */
export function daysText(days: readonly number[] | undefined, of: 'time' | 'interval'): string {
  const picked = weekdays.filter((day) => days?.includes(day));
  if (picked.length % 7 === 0) return of === 'time' ? 'every day' : '';
  const key = picked.toSorted().join('');
  const name = picked.length === 1 ? weekdayNames[Number(key)] : { '12345': 'weekday', '06': 'weekend' }[key];
  if (name) return of === 'time' ? `every ${name}` : `on ${name}s`;
  return `on ${picked.map((day) => shortWeekdayNames[day]).join(', ')}`;
}

/** "on the 1st of every month at 09:00"; nothing for a rule that would take more than a phrase. */
export function cronWords(rule: string): string | undefined {
  const [minute = '', hour = '', day = '', month = '', weekday = '', ...more] = rule.trim().toLowerCase().split(/\s+/);
  const [minutes, hours, inMonths] = [valuesOf(minute, 0, 59), valuesOf(hour, 0, 23), valuesOf(month, 1, 12, months)];
  if (!minutes || !hours || !inMonths || more.length > 0) return undefined;
  const times = hours.flatMap((at) => minutes.map((past) => at * 60 + past));
  const named = times.length <= mostTimesNamed;
  const days = cronDays(day, weekday, inMonths, named ? 'time' : 'interval');
  const clock = named ? `at ${times.map(hoursAndMinutes).join(', ')}` : intervalOf(times);
  if (days === undefined || !clock) return undefined;
  return (named ? [days, clock] : [clock, days]).filter(Boolean).join(' ');
}

/** With a day of the month and a weekday, the rule means whichever comes first, which nobody expects. */
function cronDays(day: string, weekday: string, inMonths: number[], of: 'time' | 'interval'): string | undefined {
  const ofMonths = inMonths.length === 12 ? 'every month' : listText(inMonths.map((month) => `${months[month - 1]}`));
  const fields = [day, '*', weekday].map((field) => (isAny(field) ? '*' : field)).join(' ');
  const picked = monthDays.find(({ cron }) => cron.toLowerCase() === fields);
  if (picked) return `on the ${picked.name} of ${ofMonths}`;
  if (isAny(weekday) && !isAny(day)) {
    const days = valuesOf(day, 1, 31);
    return days && `on the ${listText(days.map(ordinal))} of ${ofMonths}`;
  }
  const [written = '', nth] = weekday.split('#');
  const days = isAny(day) ? valuesOf(written, 0, 7, weekdayNames, 0) : undefined;
  if (!days) return undefined;
  if (nth) {
    const names = listText(days.map((one) => `${weekdayNames[one % 7]}`));
    return `on the ${nth === 'l' ? 'last' : ordinal(Number(nth))} ${names} of ${ofMonths}`;
  }
  const text = daysText(
    days.map((one) => one % 7),
    of,
  );
  return inMonths.length === 12 ? text : `${text} in ${ofMonths}`.trim();
}

/** Nothing unless all of them are equally far apart. */
function intervalOf(times: number[]): string | undefined {
  const [first = 0, second = 0] = times;
  const last = times.at(-1) ?? 0;
  const step = second - first;
  if (times.some((time, place) => time !== first + place * step)) return undefined;
  const every = step === 1 ? 'minute' : step === 60 ? 'hour' : step % 60 ? `${step} minutes` : `${step / 60} hours`;
  const isAllDay = first === 0 && last + step === dayMinutes;
  return `every ${every}${isAllDay ? '' : ` from ${hoursAndMinutes(first)} to ${hoursAndMinutes(last)}`}`;
}

const isAny = (field: string) => field === '*' || field === '?';

/** The values of a field such as "1,15", "9-17", "mon-fri" or "*\/5", in order. */
function valuesOf(
  field: string,
  min: number,
  max: number,
  names: string[] = [],
  firstName = min,
): number[] | undefined {
  const numberOf = (text: string) => {
    const named = names.findIndex((name) => name.slice(0, 3).toLowerCase() === text);
    return named < 0 ? (/^\d+$/.test(text) ? Number(text) : Number.NaN) : named + firstName;
  };
  const values = new Set<number>();
  for (const part of field.split(',')) {
    const [span = '', every = '1'] = part.split('/');
    const [from = '', to = part.includes('/') ? String(max) : from] = isAny(span)
      ? [`${min}`, `${max}`]
      : span.split('-');
    const [start, end, step] = [numberOf(from), numberOf(to), Number(every)];
    if (!(start >= min && end <= max && start <= end && step >= 1)) return undefined;
    for (let value = start; value <= end; value += step) values.add(value);
  }
  return [...values].sort((a, b) => a - b);
}
