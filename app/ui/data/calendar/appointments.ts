import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { CalendarEntry } from '../../../../common/records/calendar-entry.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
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
  const months = monthsOf(first, days);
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

/** Of months that were never read. */
export function appointmentsState(first: string, days = 1): { loading: boolean; error?: string } {
  if (!canCall('calendar.list')) return { loading: false };
  const unread = monthsOf(first, days).filter((month) => !(month in appointmentMonths.value));
  const [error] = presentTexts(unread.map((month) => failures.value[month]));
  return { loading: unread.length > 0 && !error, error };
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

function monthsOf(first: string, days: number): string[] {
  return [...new Set(Array.from({ length: days }, (_, day) => monthOf(addDays(first, day))))];
}

function monthOf(date: string): string {
  return date.slice(0, 7);
}
