import { isHumanId } from '../../../../common/ids.ts';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { nextFire } from '../../../../common/schedules/next-fire.ts';
import { holderOf } from '../../../../common/tasks/task-state.ts';
import { dayMs, hoursAndMinutes, minuteMs } from '../../../../common/time/durations.ts';
import { localParts } from '../../../../common/time/local-time.ts';
import { scheduleSpecText } from '../../conversation/schedules/schedule-phrase.ts';
import type { TimeRange } from '../../data/calendar/calendar-window.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { scheduleList } from '../../data/lists.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { isPersonTask, questColor } from '../task-rules.ts';
import { entriesIn, rangeOf } from './calendar-entries.ts';
import type { Span } from './grid-geometry.ts';
import { dayMinutes } from './grid-geometry.ts';
import { shownAppointments, untitled } from './shown-appointments.ts';

export interface DayItem extends Span {
  id: string;
  kind: 'event' | 'todo' | 'done' | 'ai';
  title: string;
  task?: TaskRecord;
  /** Of an appointment. */
  entry?: CalendarEntry;
  /** The agent or colleague whose item it is. */
  who?: string;
  allDay?: boolean;
}

const usualRuns = 4;
/** From there on, one of each schedule. */
const manyRuns = 40;

export function dayItems(date: string): DayItem[] {
  return [...appointmentItems(date), ...taskItems(date)];
}

function appointmentItems(date: string): DayItem[] {
  const range = rangeOf(date);
  return shownAppointments(date).map((entry) => ({
    id: entry.id,
    kind: 'event',
    title: entry.title || untitled,
    entry,
    start: minuteOf(entry.startAt, range),
    end: minuteOf(entry.endAt, range),
    allDay: entry.allDay,
  }));
}

function taskItems(date: string): DayItem[] {
  const range = rangeOf(date);
  return entriesIn(range).map(({ task, startAt, endAt }): DayItem => {
    const start = minuteOf(startAt, range);
    const item = { id: task.id, title: task.title, task, start, end: start };
    if (!isPersonTask(task)) return { ...item, kind: 'ai', who: holderOf(task) };
    if (task.status === 'done') return { ...item, kind: 'done' };
    const allDay = startAt === range.from && task.minutes === undefined;
    return { ...item, kind: 'todo', allDay, end: minuteOf(endAt, range) };
  });
}

/** The agents' scheduled runs that are still to come on that day. The last one shown of a schedule says how it goes on. */
export function agentRuns(date: string): DayItem[] {
  const range = rangeOf(date);
  const runs: DayItem[] = [];
  const due = scheduleList.items.value
    .filter(({ active, ownerId, nextAt = Infinity }) => active && !isHumanId(ownerId) && nextAt < range.to)
    .sort((a, b) => (a.nextAt ?? 0) - (b.nextAt ?? 0));
  for (const { id, title, ownerId, spec, taskId, nextAt = 0 } of due) {
    const task = taskId ? taskRecords.peek(taskId) : undefined;
    const shown = runs.length < manyRuns ? usualRuns : 1;
    let at = nextAt >= range.from ? nextAt : nextFire(spec, range.from - 1);
    for (let count = 1; at !== undefined && at < range.to && count <= shown; count++) {
      const [start, next] = [minuteOf(at, range), nextFire(spec, at)];
      const goesOn = count === shown && next !== undefined && next < range.to;
      const words = goesOn ? `${title} · ${scheduleSpecText(spec)}` : title;
      runs.push({ id: `run:${id}:${at}`, kind: 'ai', title: words, who: ownerId, task, start, end: start });
      at = next;
    }
  }
  return runs;
}

/** On the wall clock, which needs the zone only on the days when the clocks change. */
export function minuteOf(at: number, { from, to }: TimeRange): number {
  if (at <= from) return 0;
  if (at >= to) return dayMinutes;
  return to - from === dayMs ? Math.floor((at - from) / minuteMs) : localParts(at, pageTimeZone.value).minutes;
}

/** "09:00–09:30"; only the start of what has no length. */
export function spanText({ kind, start, end }: DayItem): string {
  return kind === 'todo' || kind === 'event'
    ? `${hoursAndMinutes(start)}–${hoursAndMinutes(end)}`
    : hoursAndMinutes(start);
}

export function byStart(a: DayItem, b: DayItem): number {
  return Number(b.allDay ?? false) - Number(a.allDay ?? false) || a.start - b.start;
}

/** As a style, wherever the item is shown. In `agenda.tsx` it is a dot, which only what lies in a quest has. */
export function itemColor({ task }: DayItem) {
  return questColor(task?.parentId);
}
