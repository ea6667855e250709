import { accountColumnsHere } from '../../common/records/account-columns.ts';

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
    parts: { members: { key: 'conversation_id', quiet: ['read_seq'] } },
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

export function isRecordTable(name: string): name is RecordTable {
  return name in sharedTables && name !== 'reads';
}
