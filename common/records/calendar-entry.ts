import { boolToInt, eachField, intToBool, jsonObject, orNull, type Row, textOrUndefined, toJson } from '../columns.ts';
import { dayMs } from '../time/durations.ts';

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
export interface CalendarEntry extends TimeSpan {
  /** A to-do's entry has the id of its task. */
  id: string;
  /** The owner ("human"), a colleague, a room, or the agent whose to-do it is. */
  ownerId: string;
  kind: EntryKind;
  taskId?: string;
  title?: string;
  notes?: string;
  /** Start and end are local midnights. */
  allDay?: true;
  tz?: string;
  /** "local", or the connected calendar that it comes from. */
  sourceId: string;
  externalId?: string;
  etag?: string;
  setBy: 'person' | 'agent' | 'sync';
  state: 'planned' | 'done';
  /** It mirrors an entry of a connected calendar. */
  readOnly?: true;
  meeting?: MeetingFacts;
  createdBy: string;
  rev: number;
  createdAt: number;
  updatedAt: number;
}

export const localSource = 'local';

export function entryFromRow(row: Row): CalendarEntry {
  const meeting = jsonObject<MeetingFacts>(row.meeting);
  return eachField<CalendarEntry>({
    id: String(row.id),
    ownerId: String(row.owner_id),
    kind: Object.hasOwn(entryKinds, String(row.kind)) ? (row.kind as EntryKind) : 'event',
    taskId: textOrUndefined(row.task_id),
    title: textOrUndefined(row.title),
    notes: textOrUndefined(row.notes),
    startAt: Number(row.start_at),
    endAt: Number(row.end_at),
    allDay: intToBool(row.all_day) || undefined,
    tz: textOrUndefined(row.tz) || undefined,
    sourceId: String(row.source_id),
    externalId: textOrUndefined(row.external_id) || undefined,
    etag: textOrUndefined(row.etag) || undefined,
    setBy: row.set_by as CalendarEntry['setBy'],
    state: row.state as CalendarEntry['state'],
    readOnly: intToBool(row.read_only) || undefined,
    meeting: isEmpty(meeting) ? undefined : meeting,
    createdBy: String(row.created_by),
    rev: Number(row.rev),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
  });
}

/** The columns that may change after the entry was made. */
export function entryColumns(entry: CalendarEntry): Record<string, string | number | null> {
  return {
    title: orNull(entry.title),
    notes: orNull(entry.notes),
    start_at: entry.startAt,
    end_at: entry.endAt,
    all_day: boolToInt(entry.allDay),
    tz: orNull(entry.tz),
    external_id: orNull(entry.externalId),
    etag: orNull(entry.etag),
    set_by: entry.setBy,
    state: entry.state,
    read_only: boolToInt(entry.readOnly),
    meeting: isEmpty(entry.meeting) ? null : toJson(entry.meeting),
    rev: entry.rev,
    updated_at: entry.updatedAt,
  };
}

function isEmpty(facts: MeetingFacts | undefined): boolean {
  return Object.keys(facts ?? {}).length === 0;
}
