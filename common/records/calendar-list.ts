import type { CalendarEntry, TimeSpan } from './calendar-entry.ts';
import type { Task } from './task.ts';

/** A scheduled run of an agent. */
export interface AgentRunTime {
  scheduleId: string;
  agentId: string;
  title: string;
  at: number;
}

/** What one calendar holds over a window. */
export interface CalendarList {
  /** By start, then id. */
  events: CalendarEntry[];
  /** Those behind the entries of kind "todo". */
  tasks: Task[];
  /** In the owner's calendar only. */
  agentRuns: AgentRunTime[];
  tz: string;
  /** The connected calendars that can't be read now, or were not for a day. */
  staleSources: string[];
}

/** An entry of somebody else's calendar. */
export interface SharedEntry extends TimeSpan {
  title: string;
  kind: 'event' | 'to-do';
  allDay?: true;
}

export interface SharedCalendar {
  reachable: boolean;
  tz?: string;
  /** Why it is not reachable. */
  note?: string;
  entries: SharedEntry[];
}
