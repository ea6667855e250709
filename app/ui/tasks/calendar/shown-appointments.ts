import { computed } from '@preact/signals';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { appointmentsOn } from '../../data/calendar/appointments.ts';
import { isRoom } from '../../data/calendar/calendar-window.ts';
import { calendarSourceList } from '../../data/lists.ts';

/** Stands for an appointment without a title. */
export const untitled = 'Busy';

/** The person's connected calendars; rooms have calendars too. */
export const shownSources = computed(() => calendarSourceList.items.value.filter(({ ownerId }) => !isRoom(ownerId)));

const hiddenSourceIds = computed(() => new Set(shownSources.value.flatMap(({ id, visible }) => (visible ? [] : id))));

/** Those of a calendar that was just hidden are gone at once. */
export function shownAppointments(date: string): CalendarEntry[] {
  return appointmentsOn(date).filter(({ sourceId }) => !hiddenSourceIds.value.has(sourceId));
}
