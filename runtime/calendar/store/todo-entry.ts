import { clamp } from '../../../common/clamp.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { humanId, isHumanId, isPersonId, ownerEntryId } from '../../../common/ids.ts';
import { type CalendarEntry, localSource, type TimeSpan } from '../../../common/records/calendar-entry.ts';
import { isRequest } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import { isDayOnly } from '../../../common/time/day-start.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';

const defaultMinutes = 30;
const maxMinutes = 1440;

/**
 * In whose calendar a to-do stands; nothing for one that nobody has yet. Each PC keeps that of its own person as "human",
 * whatever the records call them.
 */
export function todoOwner({ assigneeKind, assigneeId }: Task, personHere: string): string | undefined {
  if (assigneeKind !== 'human') return assigneeKind === 'agent' ? assigneeId : undefined;
  const person = isPersonId(assigneeId) ? assigneeId : humanId;
  if (person === personHere) return humanId;
  return person === humanId ? ownerEntryId : person;
}

/** Whose to-dos stand in a calendar, as the records call them. */
export function holderOfCalendar(ownerId: string, personHere: string): string {
  if (ownerId === humanId) return personHere;
  return ownerId === ownerEntryId ? humanId : ownerId;
}

/**
 * A to-do with a time as the calendar shows it. An agent's appears once it is done, at the time it was done. An answer to
 * a security request took nobody half an hour.
 */
export function todoEntry(task: Task, zone: string | undefined, personHere: string): CalendarEntry | undefined {
  if (isRequest(task)) return undefined;
  const done = task.status === 'done';
  const ownerId = todoOwner(task, personHere);
  const startAt = done ? task.completedAt : task.at;
  if (task.kind !== 'todo' || task.status === 'dropped' || ownerId === undefined || startAt === undefined) return;
  if (task.assigneeKind === 'agent' && !done) return;

  const allDay = !done && isDayOnly(task, zone);
  const minutes = clamp(task.minutes ?? defaultMinutes, 1, maxMinutes);
  return dropUndefined<CalendarEntry>({
    id: task.id,
    ownerId,
    kind: 'todo',
    taskId: task.id,
    startAt,
    endAt: allDay ? dayEnd(startAt, zone) : startAt + minutes * minuteMs,
    allDay: allDay || undefined,
    sourceId: localSource,
    setBy: isHumanId(task.createdBy) ? 'person' : 'agent',
    state: done ? 'done' : 'planned',
    createdBy: task.createdBy,
    rev: task.rev,
    createdAt: task.createdAt,
    updatedAt: task.updatedAt,
  });
}

/** The length to store for a to-do that is to take this time; none when it is to take the whole day. */
export function todoMinutes({ startAt, endAt }: TimeSpan, zone: string | undefined): number | undefined {
  if (isDayOnly({ at: startAt }, zone) && endAt === dayEnd(startAt, zone)) return undefined;
  return clamp(Math.round((endAt - startAt) / minuteMs), 1, maxMinutes);
}

/** Days on which the clocks change are 23 or 25 hours long. */
function dayEnd(at: number, zone: string | undefined): number {
  return localInstant(addDays(localDate(at, zone), 1), 0, zone);
}
