import { humanId } from '../../../../common/ids.ts';
import type { Schedule } from '../../../../common/records/schedule.ts';
import { nextFire } from '../../../../common/schedules/next-fire.ts';
import type { ScheduleSpec } from '../../../../common/schedules/schedule-spec.ts';
import { hoursAndMinutes, minuteMs } from '../../../../common/time/durations.ts';
import { clockTime } from '../../../../common/time/format-time.ts';
import { clockMinutes, localDate } from '../../../../common/time/local-time.ts';
import type { ScheduleForm } from './schedule-form.ts';
import {
  dateAndTime,
  intervalParts,
  isRepeatSpec,
  localDateTimeText,
  monthDays,
  nowScheduleForm,
} from './schedule-form.ts';

/** Nothing for a schedule that the form cannot show. */
export function formFromSchedule(spec: ScheduleSpec, now: number, zone: string): ScheduleForm | undefined {
  const { at, cron, everyMs, times, days, until, tz = zone } = spec;
  if (spec.except?.length || spec.window || spec.maxRuns !== undefined) return undefined;
  const blank = nowScheduleForm(now, tz);
  if (!isRepeatSpec(spec)) return at === undefined ? undefined : { ...blank, ...dateAndTime(at, tz) };
  const start = at !== undefined && at > now ? localDateTimeText(at, tz) : '';
  const form: ScheduleForm = { ...blank, kind: 'repeat', start, end: until === undefined ? '' : localDate(until, tz) };
  if (cron !== undefined) return { ...form, ...(monthlyForm(cron) ?? { repeat: 'cron', cron }) };
  if (everyMs !== undefined) {
    const { n, unit } = intervalParts(everyMs);
    return { ...form, repeat: 'every', every: String(n), unit };
  }
  const [clock = '', another] = times ?? [];
  return another || clockMinutes(clock) === undefined ? undefined : { ...form, clock, days: days ?? form.days };
}

function monthlyForm(cron: string): Partial<ScheduleForm> | undefined {
  const [, minute, hour, monthDay = ''] = /^(\d\d?) (\d\d?) (\d\d?|L) \* \*$/.exec(cron) ?? [];
  if (!monthDays.includes(monthDay)) return undefined;
  return { repeat: 'month', monthDay, clock: hoursAndMinutes(Number(hour) * 60 + Number(minute)) };
}

/** A form that makes the same schedule anew; nothing when the copy would not be exact. */
export function copyFormOfSchedule(spec: ScheduleSpec, now: number, zone: string): ScheduleForm | undefined {
  const { at, everyMs, times, days, until, catchUp = 'once' } = spec;
  const form = formFromSchedule(spec, now, zone);
  if (!form || catchUp !== 'once' || (days && !times) || (everyMs ?? 0) % minuteMs !== 0) return undefined;
  if (until !== undefined && (form.kind === 'once' || clockTime(until, form.tz) !== '23:59')) return undefined;
  if (!everyMs || at === undefined || at > now) return form;
  const next = nextFire({ everyMs, at, tz: form.tz }, now + minuteMs - 1);
  return next === undefined ? undefined : { ...form, start: localDateTimeText(next, form.tz) };
}

export function isEditableMessageSchedule(schedule: Schedule, now: number, zone: string): boolean {
  const { ownerId, kind, conversationId, spec } = schedule;
  return ownerId === humanId && kind === 'message' && Boolean(conversationId && formFromSchedule(spec, now, zone));
}
