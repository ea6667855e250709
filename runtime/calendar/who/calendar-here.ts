import { dropUndefined, eachField } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { type CalendarEntry, entryKinds } from '../../../common/records/calendar-entry.ts';
import type { SharedEntry } from '../../../common/records/calendar-list.ts';
import type { Task } from '../../../common/records/task.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { settingsOf } from '../../sync/kinds/settings/settings-kind.ts';
import { isPrivateWork } from '../../tasks/work/is-private-work.ts';
import { originOf } from '../../visibility/company-chats.ts';
import type { WorkingHours } from '../free/work-window.ts';
import type { BusyAnswer } from './busy-answer.ts';

const maxTitle = 120;

/** What the calendar of an owner here tells. A room has neither working hours nor a buffer. */
export function calendarHere(services: Services, ownerId: string, from: number, to: number, room = false): BusyAnswer {
  const { calendar, calendarSources } = services;
  const unread = calendarSources.unread(ownerId, { from, to });
  // Each PC keeps the calendar of its own person as "human".
  const person = ownerId === humanId ? services.pcs.person() : ownerId;
  return dropUndefined<BusyAnswer>({
    tz: personZone(services),
    hours: room ? undefined : workingHours(services, person),
    bufferMin: room ? 0 : settingsOf(services, person).day.bufferMin,
    busy: calendar.busy(ownerId, from, to),
    fixed: calendar.fixed(ownerId, from, to),
    unread: unread.length > 0 ? unread : undefined,
  });
}

/** Of colleagues whose calendar is here no hours are known, and the owner's stand for theirs. */
export function workingHours(services: Services, personId = services.pcs.person()): WorkingHours {
  const { workStart, workEnd } = settingsOf(services, personId).day;
  return { start: workStart, end: workEnd };
}

/** An owner's entries as others see them. `forCompany`: as the company does that the owner of this PC works for. */
export function sharedEntries(
  services: Services,
  ownerId: string,
  { from, to }: { from: number; to: number },
  { forCompany = false } = {},
): SharedEntry[] {
  const { events, tasks } = services.calendar.list(ownerId, from, to);
  const taskById = new Map(tasks.map((task) => [task.id, task]));
  const title = (entry: CalendarEntry) =>
    forCompany && !isCompanys(services, entry) ? '' : sharedTitle(services, entry, taskById.get(entry.id));
  return events.map((entry) =>
    eachField<SharedEntry>({
      title: firstChars(title(entry), maxTitle) || 'Busy',
      startAt: entry.startAt,
      endAt: entry.endAt,
      kind: entryKinds[entry.kind].shared,
      allDay: entry.allDay,
    }),
  );
}

/** On a member's PC: a task of the company, or what one of its PCs has booked here. */
function isCompanys({ kv, pcs }: Services, { taskId, createdBy }: CalendarEntry): boolean {
  if (taskId) return originOf({ kv }, 'tasks', taskId) !== undefined;
  return pcs.ofCompany().some(({ id }) => createdBy === bookedFrom(id));
}

/** Who made an appointment that another PC has booked. */
export function bookedFrom(deviceId: string): string {
  return `device:${deviceId}`;
}

function sharedTitle(services: Services, entry: CalendarEntry, task: Task | undefined): string {
  if (entry.kind !== 'todo') return entry.title ?? '';
  return task && !isPrivateWork(services, task) ? task.title : '';
}
