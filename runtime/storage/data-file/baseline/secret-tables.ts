export const secretTables = `
CREATE TABLE secret_groups (
  id TEXT PRIMARY KEY,
  label TEXT NOT NULL,
  kind TEXT NOT NULL,
  description TEXT,
  agents TEXT NOT NULL DEFAULT '[]',
  domains TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  last_used_at INTEGER,
  created_by TEXT,
  source TEXT,
  route TEXT,
  tags TEXT NOT NULL DEFAULT '[]',
  uses INTEGER NOT NULL DEFAULT 0
) STRICT;

CREATE TABLE secrets (
  id TEXT PRIMARY KEY,
  label TEXT NOT NULL,
  kind TEXT NOT NULL,
  cipher BLOB,
  hint TEXT,
  agents TEXT NOT NULL DEFAULT '[]',
  domains TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  last_used_at INTEGER,
  group_id TEXT REFERENCES secret_groups(id) ON DELETE CASCADE,
  field TEXT,
  created_by TEXT,
  path TEXT NOT NULL DEFAULT '/',
  description TEXT NOT NULL DEFAULT '',
  conversation_id TEXT,
  source TEXT,
  route TEXT,
  tags TEXT NOT NULL DEFAULT '[]',
  uses INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE UNIQUE INDEX secrets_group_field ON secrets (group_id, field) WHERE group_id IS NOT NULL;
`;
