// How a person's timer to-do repeats.
import { isPlainObject, type JsonObject } from '../json.ts';
import { type RepeatPreset, simplePreset } from '../tasks/repeat-presets.ts';
import { dayMs } from '../time/durations.ts';
import { clockTime } from '../time/format-time.ts';
import { localParts } from '../time/local-time.ts';
import { nextFire } from './next-fire.ts';
import { scheduleFromInput, weekdayWords } from './schedule-from-input.ts';
import type { ScheduleSpec } from './schedule-spec.ts';
import { validateScheduleSpec } from './validate-schedule-spec.ts';

/** Repeats at the clock time of `at`; "weekly" on its weekday too. */
export function repeatPresetSpec(preset: RepeatPreset, at: number, zone: string): ScheduleSpec {
  const days = {
    daily: undefined,
    weekdays: weekdayWords.slice(1, 6),
    weekly: [weekdayWords[localParts(at, zone).weekday]],
  }[preset];
  const spec = scheduleFromInput({ repeat: { times: [clockTime(at, zone)], days } }, at, zone);
  if (typeof spec === 'string') throw new Error(`repeat preset ${preset}: ${spec}`);
  return spec;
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

/** A to-do done early moves past its own time, one done late past now. */
export function nextTodoRepeat(spec: ScheduleSpec, at: number | undefined, now: number): number {
  // The rule comes out of a widget, where nobody has checked it.
  const next = validateScheduleSpec(spec) ? undefined : nextFire(spec, Math.max(at ?? now, now));
  return next ?? now + dayMs;
}
