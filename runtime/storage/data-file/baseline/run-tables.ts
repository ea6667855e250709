export const runTables = `
CREATE TABLE runs (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  conversation_id TEXT,
  task_id TEXT,
  "trigger" TEXT NOT NULL,
  engine TEXT,
  model TEXT,
  effort TEXT,
  account_id TEXT,
  device_id TEXT,
  status TEXT NOT NULL,
  started_at INTEGER,
  ended_at INTEGER,
  input_tokens INTEGER,
  output_tokens INTEGER,
  cost_usd REAL,
  error TEXT,
  summary TEXT,
  route TEXT,
  cost_basis TEXT,
  notional_usd REAL,
  source TEXT,
  source_label TEXT,
  split_id TEXT,
  mail_origin TEXT,
  cached_tokens INTEGER,
  model_calls INTEGER,
  cache_write_tokens INTEGER
) STRICT;
CREATE INDEX runs_agent ON runs (agent_id, started_at);
CREATE INDEX runs_status ON runs (status);
CREATE INDEX runs_task ON runs (task_id, started_at);
CREATE INDEX runs_source ON runs (agent_id, source, started_at);
CREATE INDEX runs_split ON runs (split_id) WHERE split_id IS NOT NULL;

CREATE TABLE run_items (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES runs(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  kind TEXT NOT NULL,
  name TEXT,
  data TEXT NOT NULL,
  effect_status TEXT,
  idem_key TEXT,
  created_at INTEGER NOT NULL
) STRICT;
CREATE INDEX run_items_run ON run_items (run_id, seq);
CREATE UNIQUE INDEX run_items_idem ON run_items (idem_key) WHERE idem_key IS NOT NULL;

CREATE TABLE split_groups (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL REFERENCES agents(id) ON DELETE CASCADE,
  parent_run_id TEXT NOT NULL,
  conversation_id TEXT,
  task_id TEXT,
  source TEXT,
  source_label TEXT,
  thread TEXT NOT NULL,
  mode_key TEXT,
  cwd TEXT,
  goal TEXT NOT NULL,
  ultra INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'pending',
  created_at INTEGER NOT NULL,
  started_at INTEGER,
  ended_at INTEGER,
  gathered_at INTEGER,
  parent_session TEXT
) STRICT;
CREATE INDEX split_groups_agent ON split_groups (agent_id, created_at);
CREATE INDEX split_groups_parent ON split_groups (parent_run_id);
CREATE INDEX split_groups_thread ON split_groups (agent_id, thread, status);

CREATE TABLE splits (
  id TEXT PRIMARY KEY,
  group_id TEXT NOT NULL REFERENCES split_groups(id) ON DELETE CASCADE,
  agent_id TEXT NOT NULL,
  idx INTEGER NOT NULL,
  title TEXT NOT NULL,
  brief TEXT NOT NULL,
  returns TEXT,
  context TEXT NOT NULL DEFAULT 'fork',
  model TEXT,
  effort TEXT,
  "after" TEXT NOT NULL DEFAULT '[]',
  worktree INTEGER NOT NULL DEFAULT 0,
  fork TEXT,
  branch TEXT,
  status TEXT NOT NULL DEFAULT 'pending',
  attempts INTEGER NOT NULL DEFAULT 0,
  error TEXT,
  created_at INTEGER NOT NULL,
  started_at INTEGER,
  ended_at INTEGER,
  temperature REAL,
  chat TEXT,
  gathered_at INTEGER,
  UNIQUE (group_id, idx)
) STRICT;
CREATE INDEX splits_agent_status ON splits (agent_id, status);
`;
