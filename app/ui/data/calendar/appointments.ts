import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { addDays } from '../../../../common/time/local-time.ts';
import { together } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { HeldEvents } from '../held-events.ts';
import { appointmentMonths } from './appointment-months.ts';
import { dayWindow, pageTimeZone, withEventChanges } from './calendar-window.ts';

/** The months that are on screen, once for each view. */
const shown: string[] = [];
const events = new HeldEvents();
/** Why a month was not read. */
const failures = signal<Readonly<Record<string, string | undefined>>>({});

/** Those that touch the day. */
export function appointmentsOn(date: string): readonly CalendarEntry[] {
  const month = appointmentMonths.value[monthOf(date)];
  if (!month?.events.length) return [];
  const { from, to } = dayWindow(date, pageTimeZone.value);
  return month.events.filter(({ startAt, endAt }) => startAt < to && (endAt > from || startAt >= from));
}

/** Has the appointments of these days read, and kept current while the view is shown. */
export function useAppointments(first: string, days = 1): void {
  const dates = Array.from({ length: days }, (_, day) => addDays(first, day));
  const months = [...new Set(dates.map(monthOf))];
  useEffect(() => together(...months.map(showMonth)), [months.join()]);
}

function showMonth(month: string): () => void {
  const known = shown.includes(month) || month in appointmentMonths.peek();
  shown.push(month);
  if (!known) void readMonth(month);
  return () => void shown.splice(shown.indexOf(month), 1);
}

/** After a time without events. */
export function readShownMonths(): void {
  const months = new Set(shown);
  appointmentMonths.value = Object.fromEntries(
    Object.entries(appointmentMonths.peek()).filter(([month]) => months.has(month)),
  );
  for (const month of months) void readMonth(month);
}

/** Why the day's appointments are not known. */
export function appointmentsNotice(date: string): string | undefined {
  const month = monthOf(date);
  if (month in appointmentMonths.value || !canCall('calendar.list')) return undefined;
  return failures.value[month] ?? 'Loading…';
}

/** A failure leaves what is shown. */
async function readMonth(month: string): Promise<void> {
  if (!canCall('calendar.list')) return;
  const zone = pageTimeZone.peek();
  const next = monthOf(addDays(`${month}-01`, 31));
  const range = { from: dayWindow(`${month}-01`, zone).from, to: dayWindow(`${next}-01`, zone).from };
  await events.during(async () => {
    const list = await rpc.call('calendar.list', range).catch(errorText);
    failures.value = { ...failures.peek(), [month]: typeof list === 'string' ? list : undefined };
    if (typeof list === 'string' || zone !== pageTimeZone.peek()) return;
    appointmentMonths.value = {
      ...appointmentMonths.peek(),
      [month]: { ...range, events: list.events.filter(isAppointment) },
    };
  });
}

/** An id without an entry was removed. */
export function changeAppointments(changes: ReadonlyMap<string, CalendarEntry | undefined>): void {
  events.apply(() => {
    const months = Object.entries(appointmentMonths.peek());
    appointmentMonths.value = Object.fromEntries(
      months.map(([month, window]) => [month, withEventChanges(window, changes)]),
    );
  });
}

export function isAppointment({ kind }: CalendarEntry): boolean {
  return kind !== 'todo';
}

function monthOf(date: string): string {
  return date.slice(0, 7);
}
