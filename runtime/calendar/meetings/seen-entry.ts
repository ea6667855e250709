import { hash } from 'node:crypto';
import { OstrelError } from '../../../common/errors.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { CalendarEntry } from '../../../common/records/calendar-entry.ts';

/** An entry of a connected calendar, in the state in which whoever changes it has seen it. */
export interface SeenEntry {
  id: string;
  /** Its `entryVersion`. */
  version: string;
}

type Shown = Pick<CalendarEntry, 'title' | 'notes' | 'startAt' | 'endAt' | 'allDay' | 'meeting'>;

/** Tells apart the states of an entry by all that is known of it here, so a guest's answer or an alarm makes no other one. */
export function entryVersion({ title, notes, startAt, endAt, allDay, meeting = {} }: Shown): string {
  const { location, joinUrl, organizer, attendees = [], response, takesTime: _, ref: __, ...others } = meeting;
  others satisfies NothingElse;
  const known = [title || null, notes || null, startAt, endAt, !!allDay, location, joinUrl, organizer, response];
  return hash('sha256', JSON.stringify([...known, attendees.toSorted()])).slice(0, 8);
}

/** Somebody changed the entry elsewhere. Nothing was written. */
export class EntryChanged extends OstrelError {
  constructor(
    /** As its calendar has it now. */
    readonly now: CalendarEntry,
    readonly version: string,
  ) {
    super('conflict', 'The entry was changed elsewhere meanwhile, so nothing was written.');
  }
}
