export const modelTables = `
CREATE TABLE accounts (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  label TEXT NOT NULL,
  auth TEXT NOT NULL,
  home TEXT,
  base_url TEXT,
  secret_id TEXT,
  state TEXT NOT NULL DEFAULT 'unknown',
  plan TEXT,
  email TEXT,
  limits TEXT,
  cooling_until INTEGER,
  priority INTEGER NOT NULL DEFAULT 0,
  rotation INTEGER NOT NULL DEFAULT 0,
  enabled INTEGER NOT NULL DEFAULT 1,
  detected INTEGER NOT NULL DEFAULT 0,
  device_id TEXT,
  created_at INTEGER NOT NULL,
  checked_at INTEGER,
  env_var TEXT,
  credits INTEGER NOT NULL DEFAULT 0,
  extra_usage INTEGER NOT NULL DEFAULT 0,
  this_pc_only INTEGER NOT NULL DEFAULT 0
) STRICT;

CREATE TABLE models (
  id TEXT PRIMARY KEY,
  provider TEXT NOT NULL,
  model TEXT NOT NULL,
  name TEXT NOT NULL,
  engine TEXT NOT NULL,
  efforts TEXT NOT NULL DEFAULT '[]',
  default_effort TEXT,
  caps TEXT NOT NULL DEFAULT '{}',
  scores TEXT,
  tier TEXT NOT NULL DEFAULT 'strong',
  strengths TEXT NOT NULL DEFAULT '{}',
  accounts TEXT NOT NULL DEFAULT '[]',
  available INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL
) STRICT;

CREATE TABLE spend (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  amount REAL NOT NULL,
  currency TEXT NOT NULL,
  kind TEXT NOT NULL,
  ref TEXT,
  created_at INTEGER NOT NULL
) STRICT;
CREATE INDEX spend_agent ON spend (agent_id, created_at);

CREATE TABLE engine_sessions (
  agent_id TEXT NOT NULL,
  conversation_id TEXT NOT NULL,
  engine TEXT NOT NULL,
  account_id TEXT,
  session_ref TEXT NOT NULL,
  cursor_seq INTEGER NOT NULL DEFAULT 0,
  generation INTEGER NOT NULL DEFAULT 0,
  context_tokens INTEGER,
  model TEXT,
  updated_at INTEGER NOT NULL,
  context_window INTEGER,
  prompt_key TEXT,
  mode TEXT,
  cost_total REAL,
  cost_ref TEXT,
  folded_at INTEGER,
  compacted_at INTEGER,
  PRIMARY KEY (agent_id, conversation_id, engine)
) STRICT;
`;
