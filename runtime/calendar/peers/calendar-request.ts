import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { lastInstant } from '../../../common/schedules/schedule-spec.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';

/** What those are told of a connected calendar who may not hear its name. */
export const someCalendar = 'a connected calendar';

/** Whether something sent is a span of time, and no longer than that. */
export function isSpan(value: unknown, maxDays = Number.POSITIVE_INFINITY): value is JsonObject & TimeSpan {
  if (!isPlainObject(value)) return false;
  const { startAt, endAt } = value;
  return isTime(startAt) && isTime(endAt) && endAt > startAt && endAt - startAt <= longestDaysMs(maxDays);
}

function isTime(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= lastInstant;
}
