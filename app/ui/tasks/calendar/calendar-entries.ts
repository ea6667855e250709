import { humanId } from '../../../../common/ids.ts';
import { isAnsweredInWords } from '../../../../common/tasks/asks/answered-in-words.ts';
import { slotMinutes } from '../../../../common/tasks/line-items.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { dayMs, minuteMs } from '../../../../common/time/durations.ts';
import { addDays } from '../../../../common/time/local-time.ts';
import { boundedCache } from '../../data/bounded-cache.ts';
import { appointmentsState, useAppointments } from '../../data/calendar/appointments.ts';
import type { TimeRange } from '../../data/calendar/calendar-window.ts';
import { dayWindow, pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { today } from '../../data/page-clock.ts';
import { takesPart } from '../../data/taking-part.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { finishedAt } from '../../data/tasks/task-records.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { useFinished } from '../board/load-finished.ts';
import { OrderedGroups } from '../board/ordered-groups.ts';
import { recordsOf } from '../board/task-parts.ts';
import { isPersonTask } from '../task-rules.ts';
import { shownAppointments } from './shown-appointments.ts';

export interface TaskEntry {
  task: TaskRecord;
  startAt: number;
  endAt: number;
}

/** By the number of the day in UTC, which no change of zone upsets; what lasts longer than a day stands apart. */
const days = new OrderedGroups();
const dayOf = (at: number) => Math.floor(at / dayMs);

taskRecords.watch((id) => {
  const entry = entryOf(taskRecords.peek(id));
  const group = entry && (entry.endAt - entry.startAt > dayMs ? 'long' : String(dayOf(entry.startAt)));
  days.put(id, entry && group ? { group, order: [entry.startAt] } : undefined);
});

/** The person's open tasks at their time, and everybody's done ones at the time they were done, but for answered questions. */
export function entriesIn({ from, to }: TimeRange): TaskEntry[] {
  const groups = Array.from({ length: dayOf(to) - dayOf(from) + 2 }, (_, day) => String(dayOf(from) - 1 + day));
  return ['long', ...groups]
    .flatMap((group) => recordsOf(days.idsIn(group)))
    .flatMap((task) => (isOpenTask(task) && !takesPart(task) ? [] : (entryOf(task) ?? [])))
    .filter(({ startAt, endAt }) => startAt < to && (endAt > from || startAt >= from));
}

function entryOf(task: TaskRecord | undefined): TaskEntry | undefined {
  if (task?.status === 'done' && !isQuestion(task)) return { task, startAt: finishedAt(task), endAt: finishedAt(task) };
  if (task?.at === undefined || !isOpenTask(task) || !isPersonTask(task)) return undefined;
  return { task, startAt: task.at, endAt: task.at + (task.minutes ?? slotMinutes) * minuteMs };
}

/** What somebody else asked the person, as against a thing that they were to do. */
function isQuestion(task: TaskRecord): boolean {
  return isPersonTask(task) && task.createdBy !== humanId && isAnsweredInWords(task);
}

export function isBusyDay(date: string): boolean {
  return shownAppointments(date).length > 0 || entriesIn(rangeOf(date)).some(({ task }) => isPersonTask(task));
}

const ranges = boundedCache(200, (key) => {
  const [date = '', zone = ''] = key.split(' ');
  return dayWindow(date, zone);
});

export function rangeOf(date: string): TimeRange {
  return ranges(`${date} ${pageTimeZone.value}`);
}

/** Reads what these days hold: the appointments, and what was done when they begin before today. `missing` says what is not shown. */
export function useDays(first: string, days = 1): { loading: boolean; missing: string } {
  useAppointments(first, days);
  const appointments = appointmentsState(first, days);
  const done = useFinished(pastOf(first, days));
  const missing = presentTexts([
    appointments.error && `Appointments could not be loaded · ${appointments.error}`,
    done.error,
  ]);
  return { loading: appointments.loading || done.loading, missing: missing.join(' ') };
}

/** Reads what `isBusyDay` goes by. Of a month, the agents' work would be thousands of tasks. */
export function useDayMarks(first: string, days: number): void {
  useAppointments(first, days);
  useFinished(pastOf(first, days), 'human');
}

function pastOf(first: string, days: number): TimeRange | undefined {
  return first < today.value ? { from: rangeOf(first).from, to: rangeOf(addDays(first, days - 1)).to } : undefined;
}
