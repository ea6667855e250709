import { dayMs } from '../../../common/time/durations.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import type { RuleBudget } from './ics-limits.ts';
import type { RecurrenceRule } from './recurrence-rule.ts';
import { dateOfDay, dayOfDate, type PeriodDay, periodDays, periodIndex } from './rule-periods.ts';

const maxPeriods = 50_000;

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
