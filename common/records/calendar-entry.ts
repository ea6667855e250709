import { dayMs } from '../time/durations.ts';
import type { entryColumns } from './entry-columns.ts';
import type { RecordOf } from './record-of.ts';

/** So long does the calendar show a to-do that is done. */
export const doneWithinMs = 60 * dayMs;

/** What every part of the calendar cuts or refuses by. */
export const entryLimits = {
  title: 200,
  notes: 2000,
  location: 200,
  joinUrl: 1000,
  organizer: 200,
  attendees: 50,
  address: 254,
} as const;

export interface TimeSpan {
  startAt: number;
  /** Exclusive. */
  endAt: number;
}

/** The person's own part in a meeting. */
export type MeetingStanding = 'organizer' | 'invited' | 'accepted' | 'tentative' | 'declined';

/** What is shown of a meeting in a connected calendar. All of it may be cut: never write it back. */
export interface MeetingFacts {
  location?: string;
  joinUrl?: string;
  organizer?: string;
  attendees?: string[];
  response?: MeetingStanding;
  /** The entry's own mark, where it says other than usual: a whole day that is taken, or an hour that stays free. */
  takesTime?: boolean;
  /** Where a CalDAV server keeps the entry. */
  ref?: string;
}

interface EntryWords {
  /** To agents. */
  name: string;
  /** In what colleagues and other PCs get, of whom some have an earlier version. */
  shared: 'event' | 'to-do';
  /** "That time is taken by …" */
  taken: string;
}

/** Only a to-do is a task as well, which has its title, state and rights. All else is an appointment to whatever asks. */
export const entryKinds = {
  event: { name: 'event', shared: 'event', taken: 'an appointment in the calendar' },
  todo: { name: 'to-do block', shared: 'to-do', taken: 'a to-do the person placed' },
} as const satisfies Record<string, EntryWords>;

export type EntryKind = keyof typeof entryKinds;

/** An appointment, or a to-do with a time as the calendar shows it. */
export interface CalendarEntry extends RecordOf<typeof entryColumns> {}

export const localSource = 'local';
