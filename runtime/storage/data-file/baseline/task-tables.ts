/** Also the shape into which older data is rebuilt. */
export const tasksDefinition = `(
  id TEXT PRIMARY KEY,
  conversation_id TEXT REFERENCES conversations(id) ON DELETE SET NULL,
  message_id TEXT,
  parent_id TEXT REFERENCES tasks(id) ON DELETE CASCADE,
  kind TEXT NOT NULL DEFAULT 'todo',
  title TEXT NOT NULL,
  notes TEXT NOT NULL DEFAULT '',
  status TEXT NOT NULL DEFAULT 'open',
  assignee_kind TEXT NOT NULL DEFAULT 'team',
  assignee_id TEXT,
  created_by TEXT NOT NULL,
  priority INTEGER NOT NULL DEFAULT 0,
  "at" INTEGER,
  minutes INTEGER,
  depends_on TEXT NOT NULL DEFAULT '[]',
  done_when TEXT,
  widget TEXT,
  waiting_on TEXT,
  result TEXT,
  ledger TEXT NOT NULL DEFAULT '{}',
  sort REAL NOT NULL DEFAULT 0,
  rev INTEGER NOT NULL DEFAULT 0,
  client_id TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  completed_at INTEGER,
  assigned_by TEXT,
  private INTEGER NOT NULL DEFAULT 0,
  space_id TEXT,
  source TEXT,
  source_label TEXT,
  files TEXT NOT NULL DEFAULT '[]'
) STRICT`;

export const taskTables = `
CREATE TABLE tasks ${tasksDefinition};
CREATE INDEX tasks_assignee ON tasks (assignee_id, status);
CREATE INDEX tasks_conversation ON tasks (conversation_id, parent_id);
CREATE INDEX tasks_board ON tasks (status, assignee_kind, "at");
CREATE INDEX tasks_at ON tasks ("at") WHERE "at" IS NOT NULL;
CREATE INDEX tasks_parent ON tasks (parent_id) WHERE parent_id IS NOT NULL;

CREATE VIRTUAL TABLE tasks_fts USING fts5(
  task_id UNINDEXED, text,
  tokenize = 'unicode61 remove_diacritics 2'
);

CREATE TABLE schedules (
  id TEXT PRIMARY KEY,
  owner_id TEXT NOT NULL,
  conversation_id TEXT,
  task_id TEXT,
  kind TEXT NOT NULL,
  title TEXT NOT NULL,
  spec TEXT NOT NULL,
  payload TEXT NOT NULL DEFAULT '{}',
  next_at INTEGER,
  last_at INTEGER,
  runs INTEGER NOT NULL DEFAULT 0,
  active INTEGER NOT NULL DEFAULT 1,
  lease TEXT,
  created_at INTEGER NOT NULL
) STRICT;
CREATE INDEX schedules_due ON schedules (active, next_at);

CREATE TABLE wakes (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  conversation_id TEXT,
  task_id TEXT,
  reason TEXT NOT NULL,
  note TEXT,
  due_at INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  claimed_at INTEGER,
  attempts INTEGER NOT NULL DEFAULT 0,
  source TEXT,
  source_label TEXT,
  mail_origin TEXT
) STRICT;
CREATE INDEX wakes_due ON wakes (claimed_at, due_at);
CREATE INDEX wakes_agent ON wakes (agent_id);
`;
