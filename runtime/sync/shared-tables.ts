interface PartTable {
  /** The column that names the record. */
  key: string;
  quiet?: readonly string[];
}

export interface SharedTable {
  key?: string;
  /** Columns that stay on this PC, or that travel only when another one changes. */
  quiet?: readonly string[];
  /** Tables whose rows belong to a record of this one. */
  parts?: Record<string, PartTable>;
}

/** The tables whose rows all PCs of a company share. The name is that of the sync kind. */
export const sharedTables: Record<string, SharedTable> = {
  files: { quiet: ['refs', 'text_preview'] },
  spaces: {},
  people: { quiet: ['updated_at'] },
  conversations: {
    quiet: ['last_message_at', 'last_seq', 'updated_at'],
    parts: { members: { key: 'conversation_id', quiet: ['read_seq'] } },
  },
  agents: { quiet: ['status_note', 'instructions', 'updated_at'] },
  tasks: { quiet: ['updated_at', 'client_id', 'rev'] },
  schedules: { quiet: ['next_at', 'last_at', 'runs', 'lease'] },
  accounts: {
    quiet: ['state', 'limits', 'cooling_until', 'checked_at', 'device_id', 'plan_voice', 'check_message', 'home'],
  },
  messages: { quiet: ['seq', 'client_id'] },
  chat_notes: { key: 'conversation_id' },
  knowledge: { quiet: ['uses', 'last_used_at', 'embedding', 'embedding_profile'] },
};
