import { dayMs } from '../../../common/time/durations.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import type { RuleBudget } from './ics-limits.ts';
import type { RecurrenceRule, RuleDay } from './recurrence-rule.ts';

const maxPeriods = 50_000;

const daysOf: Record<RecurrenceRule['freq'], (rule: RecurrenceRule, start: PeriodDay, offset: number) => PeriodDay[]> =
  {
    DAILY: (rule, start, offset) => {
      const day = start + offset;
      const fits = !rule.byDay || rule.byDay.some((wanted) => wanted.day === weekdayOf(day));
      return fits && fitsMonthDay(rule, day) ? [day] : [];
    },
    WEEKLY: ({ byDay, wkst }, start, offset) => {
      const first = weekStart(start, wkst) + offset * 7;
      const weekdays = byDay?.map(({ day }) => day) ?? [weekdayOf(start)];
      return weekdays.map((weekday) => first + ((weekday - wkst + 7) % 7));
    },
    MONTHLY: (rule, start, offset) => monthDays(rule, monthOf(start) + offset, start),
    YEARLY: (rule, start, offset) => {
      const january = (yearOf(start) + offset) * 12;
      if (rule.byDay && !rule.byMonth) {
        return weekdaysIn(january, january + 12, rule.byDay).filter((day) => fitsMonthDay(rule, day));
      }
      const months = rule.byMonth?.map((month) => month - 1) ?? (rule.byMonthDay ? allMonths : [monthOf(start) % 12]);
      return months.flatMap((month) => monthDays(rule, january + month, start));
    },
  };

const allMonths = Array.from({ length: 12 }, (_, month) => month);

interface Expansion {
  rule: RecurrenceRule;
  /** "YYYY-MM-DD", as all dates here are. */
  start: string;
  firstDate: string;
  lastDate: string;
  /** When the occurrence on that date starts. */
  instantOf(date: string): number;
  budget: RuleBudget;
}

/**
 * The dates of a series up to `lastDate`, ascending. The start is always the first, whether or not it fits the rule;
 * dates long before `firstDate` are left out unless the rule counts them.
 */
export function* expandRecurrence(expansion: Expansion): Turns<string[]> {
  const { rule, budget } = expansion;
  const [start, lastDay] = [dayOfDate(expansion.start), dayOfDate(expansion.lastDate)];
  const dates = [expansion.start];
  if (rule.count === 1 || start > lastDay) return dates;
  const first = rule.count ? 0 : Math.max(0, periodIndex(rule, start, dayOfDate(expansion.firstDate)) - 1);
  const last = Math.min(periodIndex(rule, start, lastDay), first + maxPeriods - 1);
  for (let period = first; period <= last; period++) {
    const days = periodDays(rule, start, period);
    budget.spend(days.length + 1);
    for (const day of days) {
      if (day <= start) continue;
      if (day > lastDay || isAfterEnd(expansion, day)) return dates;
      dates.push(dateOfDay(day));
      if (dates.length === rule.count) return dates;
    }
    yield;
  }
  return dates;
}

/** Instants are dear, so a day is compared first. */
function isAfterEnd({ rule: { until }, instantOf }: Expansion, day: PeriodDay): boolean {
  return until !== undefined && (day + 2) * dayMs > until && instantOf(dateOfDay(day)) > until;
}

/** Days since 1970, which are quick to reckon with. */
type PeriodDay = number;

function dayOfDate(date: string): PeriodDay {
  return Date.parse(date) / dayMs;
}

function dateOfDay(day: PeriodDay): string {
  return new Date(day * dayMs).toISOString().slice(0, 10);
}

/** The number of the period that holds the day; period 0 holds the start. */
function periodIndex({ freq, interval, wkst }: RecurrenceRule, start: PeriodDay, day: PeriodDay): number {
  const units = {
    DAILY: () => day - start,
    WEEKLY: () => (weekStart(day, wkst) - weekStart(start, wkst)) / 7,
    MONTHLY: () => monthOf(day) - monthOf(start),
    YEARLY: () => yearOf(day) - yearOf(start),
  };
  return Math.floor(units[freq]() / interval);
}

/** The days that a rule names in its n-th period, ascending. */
function periodDays(rule: RecurrenceRule, start: PeriodDay, n: number): PeriodDay[] {
  const { byMonth, bySetPos } = rule;
  const days = daysOf[rule.freq](rule, start, n * rule.interval);
  const inMonth = byMonth ? days.filter((day) => byMonth.includes((monthOf(day) % 12) + 1)) : days;
  const sorted = ascending(inMonth);
  return bySetPos ? ascending(bySetPos.flatMap((n) => sorted.at(n > 0 ? n - 1 : n) ?? [])) : sorted;
}

function ascending(days: readonly PeriodDay[]): PeriodDay[] {
  return [...new Set(days)].sort((a, b) => a - b);
}

/** Without days in the rule it is the start's own; a month too short for it has none. */
function monthDays(rule: RecurrenceRule, month: number, start: PeriodDay): PeriodDay[] {
  if (rule.byDay) return weekdaysIn(month, month + 1, rule.byDay).filter((day) => fitsMonthDay(rule, day));
  const [first, next] = [monthStart(month), monthStart(month + 1)];
  const wanted = rule.byMonthDay ?? [start - monthStart(monthOf(start)) + 1];
  const days = wanted.map((date) => (date > 0 ? first + date - 1 : next + date));
  return days.filter((day) => day >= first && day < next);
}

/** The n-th of a weekday counts within these months. */
function weekdaysIn(firstMonth: number, endMonth: number, wanted: readonly RuleDay[]): PeriodDay[] {
  const [first, end] = [monthStart(firstMonth), monthStart(endMonth)];
  return wanted.flatMap(({ day, n }) => {
    const earliest = first + ((day - weekdayOf(first) + 7) % 7);
    const days = Array.from({ length: Math.ceil((end - earliest) / 7) }, (_, week) => earliest + week * 7);
    return n === undefined ? days : (days.at(n > 0 ? n - 1 : n) ?? []);
  });
}

function fitsMonthDay({ byMonthDay }: RecurrenceRule, day: PeriodDay): boolean {
  if (!byMonthDay) return true;
  const month = monthOf(day);
  return byMonthDay.some((date) => day === (date > 0 ? monthStart(month) + date - 1 : monthStart(month + 1) + date));
}

/** Months since the year 0. */
function monthOf(day: PeriodDay): number {
  const date = new Date(day * dayMs);
  return date.getUTCFullYear() * 12 + date.getUTCMonth();
}

function yearOf(day: PeriodDay): number {
  return new Date(day * dayMs).getUTCFullYear();
}

function monthStart(month: number): PeriodDay {
  return Date.UTC(Math.floor(month / 12), month % 12) / dayMs;
}

function weekdayOf(day: PeriodDay): number {
  return (((day + 4) % 7) + 7) % 7;
}

function weekStart(day: PeriodDay, wkst: number): PeriodDay {
  return day - ((weekdayOf(day) - wkst + 7) % 7);
}
