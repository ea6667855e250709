import { computed } from '@preact/signals';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { type CalendarSourceView, daysRead } from '../../../../common/records/calendar-source.ts';
import { addDays } from '../../../../common/time/local-time.ts';
import { appointmentsOn } from '../../data/calendar/appointments.ts';
import { isRoom } from '../../data/calendar/calendar-window.ts';
import { calendarSourceList } from '../../data/lists.ts';
import { today } from '../../data/page-clock.ts';
import { dayAndMonth } from './dates.ts';

/** Stands for an appointment without a title. */
export const untitled = 'Busy';

/** The person's connected calendars; rooms have calendars too. */
export const shownSources = computed(() => calendarSourceList.items.value.filter(({ ownerId }) => !isRoom(ownerId)));

const hiddenSourceIds = computed(() => new Set(shownSources.value.flatMap(({ id, visible }) => (visible ? [] : id))));

/** As a style. A calendar that nobody has coloured is grey. */
export function calendarColor({ color }: Pick<CalendarSourceView, 'color'>): { '--color': string } {
  return { '--color': color || 'var(--c6)' };
}

/** Says so when these days lie, in part, beyond those that are read of connected calendars. */
export function unreadDaysNote(first: string, last = first): string | undefined {
  if (shownSources.value.length === 0) return undefined;
  const [from, until] = [addDays(today.value, -daysRead.back), addDays(today.value, daysRead.ahead - 1)];
  if (last > until) return `Connected calendars are read until ${dayAndMonth(until)}`;
  return first < from ? `Connected calendars may lack what was before ${dayAndMonth(from)}` : undefined;
}

/** Those of a calendar that was just hidden are gone at once. */
export function shownAppointments(date: string): CalendarEntry[] {
  return appointmentsOn(date).filter(({ sourceId }) => !hiddenSourceIds.value.has(sourceId));
}
