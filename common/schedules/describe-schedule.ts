import { countOf } from '../text/cut-text.ts';
import { dayMs, hourMs, hoursAndMinutes, minuteMs } from '../time/durations.ts';
import { weekdayNames } from '../time/format-time.ts';
import { localParts } from '../time/local-time.ts';
import { cronWords } from './repeat-words.ts';
import { isOnceSpec, type ScheduleSpec, type SpecWords, specText } from './schedule-spec.ts';

const wholeUnits = [
  ['w', 7 * dayMs],
  ['d', dayMs],
  ['h', hourMs],
] as const;

/** For agents. */
const words: SpecWords<undefined> = {
  cron: (cron) => cronWords(cron) ?? `cron "${cron}"`,
  times: (times) => `daily at ${times.join(', ')}`,
  everyMs: everyText,
  days: (days) => ` on ${days.map((day) => weekdayNames[day]).join(', ')}`,
  window: ({ from, to }) => ` · between ${from}–${to}`,
  except: ({ length }) => length > 0 && ` · skips ${countOf(length, 'date')}`,
  maxRuns: (count) => ` · ${count} runs in total`,
  until: (until, { tz }) => ` · until ${isoInZone(until, tz)}`,
  catchUp: (mode) => mode !== 'once' && ` · if missed: ${mode}`,
  // Whoever lists a schedule names its next time.
  at: 'unsaid',
  tz: 'unsaid',
};

/** "daily at 09:00 on Mon, Fri · 5 runs in total". */
export function describeSchedule(spec: ScheduleSpec): string {
  return isOnceSpec(spec) ? `once ${isoInZone(spec.at, spec.tz)}` : specText(spec, words, undefined);
}

/** "2026-11-20T09:00+01:00". */
export function isoInZone(at: number, zone: string | undefined): string {
  const { date, minutes } = localParts(at, zone);
  const wall = `${date}T${hoursAndMinutes(minutes)}`;
  const offset = Date.parse(`${wall}Z`) / minuteMs - Math.floor(at / minuteMs);
  return offset === 0 ? `${wall}Z` : `${wall}${offset < 0 ? '-' : '+'}${hoursAndMinutes(Math.abs(offset))}`;
}

function everyText(ms: number): string {
  const [unit, length] = wholeUnits.find(([, unitMs]) => ms % unitMs === 0) ?? ['m', minuteMs];
  return `every ${Math.round(ms / length)}${unit}`;
}
