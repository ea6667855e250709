import { isPlainObject } from '../json.ts';

export const repeatPresets = ['daily', 'weekdays', 'weekly'] as const;
export type RepeatPreset = (typeof repeatPresets)[number];

const beyondPresets = ['cron', 'everyMs', 'window', 'until', 'maxRuns'];

/** The preset that a preset's name or a schedule spec amounts to. */
export function simplePreset(spec: unknown): RepeatPreset | undefined {
  if (!isPlainObject(spec)) return repeatPresets.find((preset) => preset === spec);
  const { times, days } = spec;
  if (!Array.isArray(times) || times.length !== 1 || beyondPresets.some((key) => spec[key])) return undefined;
  if (!days) return 'daily';
  if (!Array.isArray(days)) return undefined;
  if (days.join() === '1,2,3,4,5') return 'weekdays';
  return days.length === 1 ? 'weekly' : undefined;
}
