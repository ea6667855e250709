import type { CalendarEntry } from '../../common/records/calendar-entry.ts';
import type { CalendarList } from '../../common/records/calendar-list.ts';
import type { Task } from '../../common/records/task.ts';

/** An entry that was added or changed, or the id of one that left. */
export type CalendarChange = CalendarEntry | { removed: string };

export interface NewEntry {
  text: string;
  startAt: number;
  endAt?: number;
  /** "auto" makes a to-do. */
  kind?: 'event' | 'todo' | 'auto';
  clientId?: string;
}

/** What the runtime needs of the calendar. The service itself is not built yet. */
export interface CalendarService {
  stop(): void;
  /** With an agent, that agent's to-dos and runs only. */
  list(ownerId: string, from: number, to: number, agentId?: string): CalendarList;
  add(entry: NewEntry, by: string): Promise<{ event: CalendarEntry; task?: Task }>;
  move(id: string, startAt: number, endAt: number, expectedRev: number, by: string): CalendarEntry;
  remove(id: string, by: string): void;
  /** Hears of the company's own entries, not of those of connected calendars. Gives the function that ends it. */
  onLocalChange(listener: (change: CalendarChange) => void): () => void;
}
