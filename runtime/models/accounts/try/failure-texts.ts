import { dayMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { localParts } from '../../../../common/time/local-time.ts';
import { shortWeekdayNames } from '../../../../common/time/week.ts';

const paidPlans = 'pro|max|plus|team|business|enterprise';
const yours = 'your (?:plan|subscription|account)';
const planWording = new RegExp(
  `\\b(?:${[
    `upgrade ${yours}`,
    `upgrade to (?:a )?(?:${paidPlans}|paid)`,
    `(?:${paidPlans}) (?:plan|subscription)`,
    'free (?:plan|tier)',
    'subscription (?:is )?required',
    "(?:plan|subscription) (?:does not|doesn['’]t) (?:include|support|allow)",
    `not (?:available|included|supported) (?:on|in|with|for) ${yours}`,
  ].join('|')})\\b`,
  'i',
);
const versionWording =
  /\b(?:(?:newer|latest|outdated|supported) version|version (?:is )?(?:too old|no longer supported|out of date))\b/i;

export const claudeFreePlanText = 'Claude Code is not part of the free Claude plan. Sign in with a Pro or Max plan.';

/** The provider says that the plan does not cover this, rather than that a limit is hit or the program is old. */
export function speaksOfPlan(line: string): boolean {
  return planWording.test(line) && !/\blimit\b/i.test(line) && !versionWording.test(line);
}

export function limitText(freeAt: number | undefined, now: number, zone: string | undefined): string {
  if (freeAt === undefined) return 'Plan limit reached';
  const day = freeAt - now <= dayMs ? 'at' : `on ${shortWeekdayNames[localParts(freeAt, zone).weekday]}`;
  return `Plan limit reached – free again ${day} ${clockTime(freeAt, zone)}`;
}
