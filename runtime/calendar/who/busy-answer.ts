import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import type { SharedEntry } from '../../../common/records/calendar-list.ts';
import type { WorkingHours } from '../free/work-window.ts';

/** What a calendar tells about a window. Linked PCs send each other the same. */
export interface BusyAnswer {
  tz: string;
  /** Rooms have none. */
  hours?: WorkingHours;
  /** Kept free before and after each busy span. */
  bufferMin: number;
  busy: TimeSpan[];
  /** The busy spans that agents don't plan over. */
  fixed: TimeSpan[];
  /** The names of calendars whose appointments may be missing. */
  unread?: string[];
  /** To the person's other PCs: calendars were connected on this one, so without it their hours are not known. */
  connects?: true;
  /** What others may read of the entries. */
  entries?: SharedEntry[];
}
