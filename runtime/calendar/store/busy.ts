import { type CalendarEntry, localSource, type TimeSpan } from '../../../common/records/calendar-entry.ts';

/** Touching spans don't overlap. */
export function overlaps(a: TimeSpan, b: TimeSpan): boolean {
  return a.startAt < b.endAt && b.startAt < a.endAt;
}

/** As the entry is marked in its own calendar; without a mark, whole days stay free. */
function takesTime({ allDay, meeting }: CalendarEntry): boolean {
  return meeting?.takesTime ?? !allDay;
}

/** Nobody but the person moves it: an appointment, or a to-do that a person placed. */
export function isFixed(entry: CalendarEntry): boolean {
  return takesTime(entry) && (entry.kind !== 'todo' || entry.setBy === 'person');
}

/** The time that the entries take. */
export function busySpans(entries: readonly CalendarEntry[]): TimeSpan[] {
  return entries
    .filter(takesTime)
    .map(({ startAt, endAt }) => ({ startAt, endAt }))
    .sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt);
}

/** It is the company's own, and not a mirror of an entry elsewhere. */
export function isLocal({ sourceId, readOnly }: CalendarEntry): boolean {
  return sourceId === localSource && !readOnly;
}
