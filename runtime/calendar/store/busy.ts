import { type CalendarEntry, localSource, type TimeSpan } from '../../../common/records/calendar-entry.ts';

/** Touching spans don't overlap. */
export function overlaps(a: TimeSpan, b: TimeSpan): boolean {
  return a.startAt < b.endAt && b.startAt < a.endAt;
}

/** Nobody but the person moves it: an appointment, or a to-do that a person placed. */
export function isFixed({ allDay, kind, setBy }: CalendarEntry): boolean {
  return !allDay && (kind === 'event' || setBy === 'person');
}

/** The time that the entries take. */
export function busySpans(entries: readonly CalendarEntry[]): TimeSpan[] {
  return entries
    .filter(({ allDay }) => !allDay)
    .map(({ startAt, endAt }) => ({ startAt, endAt }))
    .sort((a, b) => a.startAt - b.startAt || a.endAt - b.endAt);
}

/** It is the company's own, and not a mirror of an entry elsewhere. */
export function isLocal({ sourceId, readOnly }: CalendarEntry): boolean {
  return sourceId === localSource && !readOnly;
}
