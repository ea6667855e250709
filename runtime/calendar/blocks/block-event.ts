import { dropUndefined } from '../../../common/columns.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';
import { entryLimits } from '../../../common/records/calendar-entry.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { allDayDates } from '../all-day-dates.ts';

interface BlockTime {
  date?: string;
  dateTime?: string;
  timeZone?: string;
}

/** An event of Google Calendar, as far as a block needs it. */
export interface BlockEvent {
  id?: string;
  status?: string;
  summary?: string;
  start?: BlockTime;
  end?: BlockTime;
  extendedProperties?: { private?: Record<string, string> };
  transparency?: string;
  visibility?: string;
}

/** The busy time that stands for an entry in the person's Google account. */
export function blockEvent(
  entry: CalendarEntry,
  todo: { title: string; isPrivate: boolean } | undefined,
  pcId: string,
  zone: string,
): BlockEvent {
  const title = entry.kind === 'todo' ? todo?.title.trim() || 'To-do' : entry.title?.trim() || 'Busy';
  return {
    summary: cutText(entry.state === 'planned' ? title : `✓ ${title}`, entryLimits.title),
    ...blockTimes(entry, zone),
    extendedProperties: {
      private: dropUndefined<{ [name: string]: string | undefined }>({
        eventId: entry.id,
        pcId,
        taskId: entry.taskId,
      }) as Record<string, string>,
    },
    transparency: 'opaque',
    // The person may share that calendar: others then see it as busy time.
    visibility: todo?.isPrivate ? 'private' : undefined,
  };
}

function blockTimes(entry: CalendarEntry, zone: string): Pick<BlockEvent, 'start' | 'end'> {
  const { startAt, endAt, allDay, tz } = entry;
  if (allDay) {
    const [first, end] = allDayDates(entry, zone);
    return { start: { date: first }, end: { date: end } };
  }
  const timeOf = (at: number) => ({ dateTime: new Date(at).toISOString(), timeZone: tz ?? zone });
  return { start: timeOf(startAt), end: timeOf(Math.max(startAt, endAt)) };
}

export function isSameBlock(stored: BlockEvent, wanted: BlockEvent): boolean {
  return (
    stored.status !== 'cancelled' &&
    (stored.summary ?? '') === wanted.summary &&
    (stored.visibility === 'private') === (wanted.visibility === 'private') &&
    isSameTime(stored.start, wanted.start) &&
    isSameTime(stored.end, wanted.end)
  );
}

function isSameTime(a: BlockTime = {}, b: BlockTime = {}): boolean {
  return a.date === b.date && Date.parse(a.dateTime ?? '0') === Date.parse(b.dateTime ?? '0');
}
