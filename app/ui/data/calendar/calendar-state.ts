import { signal } from '@preact/signals';

export interface TimeRange {
  from: number;
  to: number;
}

export interface CalendarEvent {
  id: string;
  ownerId: string;
  startAt: number;
  endAt: number;
}

export interface CalendarList {
  events: CalendarEvent[];
  tasks: unknown[];
  agentRuns: unknown[];
  staleSources: unknown[];
  tz: string;
}

export interface CalendarWindow extends TimeRange {
  list: CalendarList;
}

export const calendarWindow = signal<CalendarWindow | null>(null);
