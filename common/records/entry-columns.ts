import { jsonObject, toJson } from '../columns.ts';
import { type EntryKind, entryKinds, type MeetingFacts } from './calendar-entry.ts';
import { cell, maybeFilled, maybeText, maybeTrue, number, text, word } from './cells.ts';
import { type SharedColumn, single, whole } from './shared-column.ts';

const entryKind = cell<EntryKind>(
  (stored) => (Object.hasOwn(entryKinds, String(stored)) ? (stored as EntryKind) : 'event'),
  (kind) => kind,
);

/** An empty object is none. */
const meetingFacts = cell<MeetingFacts | undefined>(
  (stored) => filled(jsonObject<MeetingFacts>(stored)),
  (facts) => (filled(facts) ? toJson(facts) : null),
);

function filled(facts: MeetingFacts | undefined): MeetingFacts | undefined {
  return Object.keys(facts ?? {}).length > 0 ? facts : undefined;
}

export const entryColumns = {
  /** A to-do's entry has the id of its task. */
  id: { kept: text, ...whole },
  /** The owner ("human"), a colleague, a room, or the agent whose to-do it is. */
  owner_id: { kept: text, ...whole },
  kind: { kept: entryKind, ...whole },
  task_id: { kept: maybeText, ...single },
  title: { kept: maybeText, ...single },
  notes: { kept: maybeText, ...single },
  start_at: { kept: number, ...single },
  /** Exclusive. */
  end_at: { kept: number, with: 'start_at' },
  /** Start and end are local midnights. */
  all_day: { kept: maybeTrue, with: 'start_at' },
  tz: { kept: maybeFilled, with: 'start_at' },
  /** "local", or the connected calendar that it comes from. */
  source_id: { kept: text, ...whole },
  external_id: { kept: maybeFilled, ...whole },
  etag: { kept: maybeFilled, ...whole },
  set_by: { kept: word<'person' | 'agent' | 'sync'>(), ...whole },
  state: { kept: word<'planned' | 'done'>(), ...single },
  /** It mirrors an entry of a connected calendar. */
  read_only: { kept: maybeTrue, ...whole },
  created_by: { kept: text, ...whole },
  rev: { kept: number, ...whole },
  created_at: { kept: number, ...whole },
  updated_at: { kept: number, ...whole },
  meeting: { kept: meetingFacts, ...single },
} as const satisfies Readonly<Record<string, SharedColumn>>;
