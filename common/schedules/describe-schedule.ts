import { countOf } from '../text/cut-text.ts';
import { dayMs, hourMs, hoursAndMinutes, minuteMs } from '../time/durations.ts';
import { weekdayNames } from '../time/format-time.ts';
import { localParts } from '../time/local-time.ts';
import { cronWords } from './repeat-words.ts';
import { isOnceSpec, type ScheduleSpec } from './schedule-spec.ts';

const wholeUnits = [
  ['w', 7 * dayMs],
  ['d', dayMs],
  ['h', hourMs],
] as const;

/** "daily at 09:00 on Mon, Fri · 5 runs in total". */
export function describeSchedule(spec: ScheduleSpec): string {
  if (isOnceSpec(spec)) return `once ${isoInZone(spec.at, spec.tz)}`;
  const { days, window, except, maxRuns, until, catchUp = 'once', tz } = spec;
  const parts = [
    days ? `${repeatText(spec)} on ${days.map((day) => weekdayNames[day]).join(', ')}` : repeatText(spec),
    window && `between ${window.from}–${window.to}`,
    except?.length && `skips ${countOf(except.length, 'date')}`,
    maxRuns !== undefined && `${maxRuns} runs in total`,
    until !== undefined && `until ${isoInZone(until, tz)}`,
    catchUp !== 'once' && `if missed: ${catchUp}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

/** "2026-11-20T09:00+01:00". */
export function isoInZone(at: number, zone: string | undefined): string {
  const { date, minutes } = localParts(at, zone);
  const wall = `${date}T${hoursAndMinutes(minutes)}`;
  const offset = Date.parse(`${wall}Z`) / minuteMs - Math.floor(at / minuteMs);
  return offset === 0 ? `${wall}Z` : `${wall}${offset < 0 ? '-' : '+'}${hoursAndMinutes(Math.abs(offset))}`;
}

function repeatText({ cron, times, everyMs }: ScheduleSpec): string {
  if (cron !== undefined) return cronWords(cron) ?? `cron "${cron}"`;
  if (times !== undefined) return `daily at ${times.join(', ')}`;
  return everyMs === undefined ? 'once' : everyText(everyMs);
}

function everyText(ms: number): string {
  const [unit, length] = wholeUnits.find(([, unitMs]) => ms % unitMs === 0) ?? ['m', minuteMs];
  return `every ${Math.round(ms / length)}${unit}`;
}
