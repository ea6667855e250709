import { minuteMs } from '../../../common/time/durations.ts';
import { offsetAt } from '../../../common/time/local-time.ts';
import type { Turns } from '../../../machine/in-turns.ts';
import { type IcsComponent, propOf, propsOf } from './components.ts';
import { expandRecurrence } from './expand-recurrence.ts';
import { RuleBudget } from './ics-limits.ts';
import { parseIcsTime } from './ics-time.ts';
import { namedZone } from './ics-zone.ts';
import { parseRecurrenceRule } from './recurrence-rule.ts';
import { windowsZones } from './windows-zones.ts';

/** A change of the clocks. */
interface Onset {
  at: number;
  /** How far the clocks are ahead of UTC before and after it. */
  from: number;
  to: number;
}

/** More than any program writes. */
const maxDescribed = 20;
const maxChanges = 10;

/**
 * The zones that a calendar describes in a VTIMEZONE under names that say nothing, such as "Customized Time Zone". Each
 * is the known zone whose clocks go most alike in that year; the caller's own is preferred.
 */
export function* describedZones({ children }: IcsComponent, year: number, own: string): Turns<Map<string, string>> {
  const zones = new Map<string, string>();
  const nameOf = (component: IcsComponent) => propOf(component, 'TZID')?.value.trim() ?? '';
  const unknown = children.filter((one) => one.name === 'VTIMEZONE' && nameOf(one) && !namedZone(nameOf(one)));
  const budget = new RuleBudget();
  for (const component of unknown.slice(0, maxDescribed)) {
    const zone = yield* zoneLike(yield* onsetsOf(component, year, budget), year, own);
    if (zone) zones.set(nameOf(component), zone);
  }
  return zones;
}

function* onsetsOf({ children }: IcsComponent, year: number, budget: RuleBudget): Turns<Onset[]> {
  const onsets: Onset[] = [];
  for (const part of children) {
    const start = parseIcsTime(propOf(part, 'DTSTART')?.value ?? '', new Map(), 'UTC');
    const [from, to] = ['TZOFFSETFROM', 'TZOFFSETTO'].map((name) => offsetOf(propOf(part, name)?.value));
    if (!start || from === undefined || to === undefined) continue;
    const rule = parseRecurrenceRule(propOf(part, 'RRULE')?.value ?? '', start);
    const instantOf = (date: string) => Date.parse(date) + start.seconds * 1000;
    const [firstDate, lastDate] = [`${year - 1}-01-01`, `${year}-12-31`];
    const dates = rule
      ? yield* expandRecurrence({ rule, start: start.date, firstDate, lastDate, instantOf, budget })
      : [start.date];
    const added = propsOf(part, 'RDATE').flatMap(({ value }) => parseIcsTime(value, new Map(), 'UTC')?.at ?? []);
    for (const at of [...dates.map(instantOf), ...added]) onsets.push({ at: at - from, from, to });
  }
  return onsets.sort((a, b) => a.at - b.at);
}

/** "+0530" in milliseconds. */
function offsetOf(text = ''): number | undefined {
  const [, sign, hours, minutes] = /^([+-])(\d\d)(\d\d)/.exec(text.trim()) ?? [];
  if (!sign) return undefined;
  return (Number(hours) * 60 + Number(minutes)) * minuteMs * (sign === '-' ? -1 : 1);
}

function* zoneLike(onsets: readonly Onset[], year: number, own: string): Turns<string | undefined> {
  const [first] = onsets;
  if (!first) return undefined;
  const months = Array.from({ length: 12 }, (_, month) => Date.UTC(year, month, 15));
  const changes = onsets.filter(({ at }) => new Date(at).getUTCFullYear() === year).slice(-maxChanges);
  const offsets = [...months, ...changes.flatMap(({ at }) => [at - minuteMs, at])].map((at) => {
    return [at, onsets.findLast((onset) => onset.at <= at)?.to ?? first.from] as const;
  });
  let best: { zone?: string; alike: number } = { alike: 0 };
  for (const zone of new Set([own, ...windowsZones.values()])) {
    const alike = offsets.filter(([at, offset]) => offsetAt(at, zone) === offset).length;
    if (alike > best.alike) best = { zone, alike };
    if (alike === offsets.length) break;
    yield;
  }
  return best.zone;
}
