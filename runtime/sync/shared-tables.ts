import { parseJsonOr } from '../../common/columns.ts';
import type { JsonObject } from '../../common/json.ts';
import { accountColumnsHere } from '../../common/records/account-columns.ts';
import { isOnceSpec, type ScheduleSpec } from '../../common/schedules/schedule-spec.ts';

interface WatchedTable {
  /** The column that names the record; else it is `id`. */
  key?: string;
  /** Columns whose change is no news: they travel when another one changes. */
  quiet?: readonly string[];
}

export interface SharedTable extends WatchedTable {
  /** When it is not named like its kind. */
  table?: string;
  /** Columns that stay on this PC. */
  local?: readonly string[];
  /** Tables whose rows belong to a record of this one. */
  parts?: Record<string, WatchedTable>;
}

const whoIsIn = ['kind', 'role', 'joined_at', 'left_at', 'moves'];

/** The tables whose rows all PCs of a company share, by the name of their sync kind. */
export const sharedTables = {
  files: { local: ['refs', 'text_preview'] },
  spaces: {},
  people: { quiet: ['updated_at'] },
  conversations: {
    local: ['last_message_at', 'last_seq'],
    quiet: ['updated_at'],
    parts: { members: { key: 'conversation_id', quiet: ['read_seq', 'read_ahead'] } },
  },
  // Their instructions are files.
  agents: { local: ['status_note', 'instructions'], quiet: ['updated_at'] },
  tasks: { quiet: ['updated_at', 'client_id', 'rev'] },
  schedules: { local: ['next_at', 'last_at', 'runs', 'lease'] },
  accounts: {
    local: Object.keys(accountColumnsHere),
    quiet: ['home'],
  },
  // Lines stand in another order on each PC, so no `seq` tells another what was read.
  messages: { local: ['seq', 'client_id'] },
  chat_notes: { key: 'conversation_id', quiet: ['lines'] },
  knowledge: { local: ['uses', 'last_used_at', 'embedding', 'embedding_profile'] },
  calendar_events: { quiet: ['updated_at', 'rev'] },
  reads: { table: 'members', key: 'conversation_id', quiet: whoIsIn },
} as const satisfies Record<string, SharedTable>;

export type RecordTable = Exclude<keyof typeof sharedTables, 'reads'>;

export interface NamingColumn {
  table: RecordTable;
  column: string;
  names: RecordTable;
}

/** The columns that may name only a record that is here. Until that comes, its name waits. */
export const namingColumns: NamingColumn[] = [
  { table: 'agents', column: 'manager_id', names: 'agents' },
  { table: 'agents', column: 'space_id', names: 'spaces' },
  { table: 'tasks', column: 'conversation_id', names: 'conversations' },
  { table: 'tasks', column: 'parent_id', names: 'tasks' },
];

export interface Restored {
  /** These go on as they are now: who does what, what is done, and whatever the person has closed since. */
  asNow?: readonly string[];
  isOver?(row: JsonObject, now: number): boolean;
}

/**
 * What a restore of the whole company means for the records of each table. "returns": what was removed comes back, and
 * what was changed stays changed, such as the end of an answer. "asNow": nothing of it counts as the latest.
 */
export const restored: Record<RecordTable, Restored | 'returns' | 'asNow'> = {
  files: {},
  spaces: {},
  people: 'asNow',
  conversations: { asNow: ['settings'] },
  agents: { asNow: ['device_id', 'status', 'permissions', 'budget'] },
  tasks: { asNow: ['status', 'assignee_kind', 'depends_on', 'widget', 'ledger', 'private'] },
  // Another PC would take a single time that has passed for one that it still owes.
  schedules: { asNow: ['active'], isOver: ({ spec }, now) => isPast(parseJsonOr<ScheduleSpec>(spec, {}), now) },
  accounts: 'asNow',
  messages: 'returns',
  chat_notes: {},
  knowledge: {},
  calendar_events: {},
};

function isPast(spec: ScheduleSpec, now: number): boolean {
  return isOnceSpec(spec) && spec.at <= now;
}

export function isRecordTable(name: string): name is RecordTable {
  return name in sharedTables && name !== 'reads';
}
