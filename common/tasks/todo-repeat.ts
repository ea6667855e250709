// How a person's to-do comes again: each time that it is done, at a time of its own. What agents repeat is a schedule.
import { isPlainObject, type JsonObject } from '../json.ts';
import type { ScheduleSpec } from '../schedules/schedule-spec.ts';
import { hoursAndMinutes } from '../time/durations.ts';
import { type LocalParts, localParts } from '../time/local-time.ts';

export const repeatPresets = ['daily', 'weekdays', 'weekly'] as const;
export type RepeatPreset = (typeof repeatPresets)[number];

interface Repeat {
  name: string;
  /** "This can come again …" */
  how: string;
  /** What agents write for it, too. */
  alias: string;
  /**
   * For a to-do that is due then. That stays its first time, also where the rule would not name it. Not every month has
   * each day: see `monthDays`.
   */
  rule(due: LocalParts): Pick<ScheduleSpec, 'times' | 'days' | 'cron'>;
  /** Whether a rule is one of these, for whatever time it was made. Its `days` are empty where it has none. */
  made(rule: { times: unknown[]; days: unknown[]; cron: unknown }): boolean;
}

const clock = ({ minutes }: LocalParts) => [hoursAndMinutes(minutes)];

/** The menu, what agents may say, and the texts follow from here. */
export const todoRepeats: Record<RepeatPreset, Repeat> = {
  daily: {
    name: 'Daily',
    how: 'daily',
    alias: 'day',
    rule: (due) => ({ times: clock(due) }),
    made: ({ times, days }) => times.length === 1 && days.length === 0,
  },
  weekdays: {
    name: 'Weekdays',
    how: 'on weekdays',
    alias: 'weekday',
    rule: (due) => ({ times: clock(due), days: [1, 2, 3, 4, 5] }),
    made: ({ times, days }) => times.length === 1 && days.join() === '1,2,3,4,5',
  },
  weekly: {
    name: 'Weekly',
    how: 'weekly',
    alias: 'week',
    rule: (due) => ({ times: clock(due), days: [due.weekday] }),
    made: ({ times, days }) => times.length === 1 && days.length === 1,
  },
};

/** "daily, on weekdays or weekly" */
export function anyRepeat(textOf: (preset: RepeatPreset) => string): string {
  const texts = repeatPresets.map(textOf);
  return `${texts.slice(0, -1).join(', ')} or ${texts.at(-1)}`;
}

/** A person's timer to-do that comes again each time it is done. */
export function comesAgain(widget: JsonObject | undefined): boolean {
  return widget?.type === 'timer' && (widget.repeat ?? '') !== '';
}

/** Repeats at the clock time of `at`; "weekly" on its weekday too. */
export function repeatPresetSpec(preset: RepeatPreset, at: number, tz: string): ScheduleSpec {
  return { tz, ...todoRepeats[preset].rule(localParts(at, tz)), catchUp: 'once' };
}

/** The preset that a preset's name or a schedule spec amounts to. */
export function simplePreset(spec: unknown): RepeatPreset | undefined {
  if (!isPlainObject(spec)) return repeatPresets.find((preset) => preset === spec);
  const { times = [], days = [], cron, at: _at, tz: _tz, catchUp: _catchUp, ...limits } = spec;
  if (!Array.isArray(times) || !Array.isArray(days) || Object.values(limits).some(Boolean)) return undefined;
  return repeatPresets.find((preset) => todoRepeats[preset].made({ times, days, cron }));
}

export function todoRepeatSpec(
  widget: JsonObject | undefined,
  at: number | undefined,
  zone: string,
): ScheduleSpec | undefined {
  if (widget?.type !== 'timer') return undefined;
  if (isPlainObject(widget.repeat)) return widget.repeat;
  const preset = simplePreset(widget.repeat);
  return preset && at !== undefined ? repeatPresetSpec(preset, at, zone) : undefined;
}
