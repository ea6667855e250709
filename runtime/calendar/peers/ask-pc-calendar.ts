import { eachField } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import type { SharedEntry } from '../../../common/records/calendar-list.ts';
import { lastInstant } from '../../../common/schedules/schedule-spec.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import { isValidZone } from '../../../common/time/zone.ts';
import type { Services } from '../../services.ts';
import type { WorkingHours } from '../free/work-window.ts';
import type { BusyAnswer } from '../who/busy-answer.ts';

const maxSpans = 2000;
const maxEntries = 300;
const maxUnread = 20;
const maxTitle = 120;
const maxBufferMin = 120;

/** What those are told of a connected calendar who may not hear its name. */
export const someCalendar = 'a connected calendar';

/** Asks the PC of a colleague, or of the company's owner, for the calendar there. */
export async function askPcCalendar(
  { devices }: Services,
  { deviceId, name, pc }: { deviceId: string; name: string; pc: string },
  request: { op: 'busy' | 'list'; from: number; to: number },
  signal?: AbortSignal,
): Promise<BusyAnswer> {
  if (!devices.isOnline(deviceId)) {
    const details = { deviceId, reachable: false };
    throw new OstrelError('unavailable', `${name} is offline (${pc}).`, { details });
  }
  const answer = await devices.call(deviceId, 'calendar.ask', request, { signal });
  if (!isPlainObject(answer)) throw new OstrelError('unavailable', `${pc} sent no calendar reply.`);
  return readAnswer(answer);
}

/** The other PC may run another version. */
function readAnswer({ tz, hours, bufferMin, busy, fixed, unread, connects, entries }: JsonObject): BusyAnswer {
  const { start, end } = asObject(hours);
  const buffer = Number(bufferMin);
  return eachField<BusyAnswer>({
    tz: typeof tz === 'string' && isValidZone(tz) ? tz : 'UTC',
    hours: typeof start === 'string' && typeof end === 'string' ? eachField<WorkingHours>({ start, end }) : undefined,
    bufferMin: buffer >= 0 && buffer <= maxBufferMin ? buffer : 0,
    busy: readSpans(busy),
    fixed: readSpans(fixed),
    unread: Array.isArray(unread)
      ? unread.slice(0, maxUnread).map((name) => firstChars(asText(name), maxTitle) || someCalendar)
      : undefined,
    connects: connects === true || undefined,
    entries: Array.isArray(entries) ? readEntries(entries) : undefined,
  });
}

function readSpans(list: unknown): TimeSpan[] {
  return asObjects(list)
    .filter(isSpan)
    .slice(0, maxSpans)
    .map(({ startAt, endAt }) => eachField<TimeSpan>({ startAt, endAt }));
}

function readEntries(list: unknown[]): SharedEntry[] {
  return asObjects(list)
    .filter(isSpan)
    .slice(0, maxEntries)
    .map(({ title, startAt, endAt, kind, allDay }) =>
      eachField<SharedEntry>({
        title: firstChars(asText(title), maxTitle) || 'Busy',
        startAt,
        endAt,
        kind: kind === 'to-do' ? 'to-do' : 'event',
        allDay: allDay === true || undefined,
      }),
    );
}

/** Whether something sent is a span of time, and no longer than that. */
export function isSpanWithin(maxDays: number, value: unknown): value is JsonObject & TimeSpan {
  return isSpan(value) && value.endAt - value.startAt <= longestDaysMs(maxDays);
}

function isSpan(value: unknown): value is JsonObject & TimeSpan {
  if (!isPlainObject(value)) return false;
  const { startAt, endAt } = value;
  return isTime(startAt) && isTime(endAt) && endAt > startAt;
}

function isTime(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= lastInstant;
}
