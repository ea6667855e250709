import { signal } from '@preact/signals';
import type { CalendarWindow } from './calendar-window.ts';

/** The person's appointments by month ("2026-03"), as far as views have asked for them. To-dos are tasks. */
export const appointmentMonths = signal<Readonly<Record<string, CalendarWindow>>>({});
