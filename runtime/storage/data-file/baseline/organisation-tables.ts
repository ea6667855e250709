export const organisationTables = `
CREATE TABLE spaces (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  kind TEXT NOT NULL,
  color TEXT,
  sort INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  archived_at INTEGER
) STRICT;

CREATE TABLE agents (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  role TEXT NOT NULL DEFAULT '',
  avatar TEXT NOT NULL,
  space_id TEXT REFERENCES spaces(id),
  manager_id TEXT REFERENCES agents(id),
  team TEXT,
  instructions TEXT NOT NULL DEFAULT '',
  mode TEXT NOT NULL DEFAULT 'general',
  skills TEXT NOT NULL DEFAULT '[]',
  model_policy TEXT NOT NULL DEFAULT '{}',
  permissions TEXT NOT NULL DEFAULT '{}',
  budget TEXT NOT NULL DEFAULT '{}',
  device_id TEXT,
  status TEXT NOT NULL DEFAULT 'idle',
  status_note TEXT,
  template TEXT,
  created_by TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  archived_at INTEGER,
  based_on TEXT,
  voice TEXT,
  variant TEXT,
  person_manager_id TEXT,
  homes TEXT NOT NULL DEFAULT '[]'
) STRICT;
CREATE INDEX agents_manager ON agents (manager_id);

CREATE TABLE people (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  title TEXT NOT NULL DEFAULT '',
  avatar TEXT NOT NULL DEFAULT '{}',
  manager_id TEXT,
  scopes TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  joined_at INTEGER,
  revoked_at INTEGER
) STRICT;
CREATE INDEX people_manager ON people (manager_id);

CREATE TABLE people_audit (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  person_id TEXT NOT NULL,
  "at" INTEGER NOT NULL,
  actor TEXT NOT NULL,
  action TEXT NOT NULL,
  details TEXT NOT NULL DEFAULT '{}'
) STRICT;
CREATE INDEX people_audit_person ON people_audit (person_id, at);

CREATE TABLE person_uploads (
  file_id TEXT NOT NULL,
  person_id TEXT NOT NULL,
  conversation_id TEXT NOT NULL,
  name TEXT NOT NULL,
  size INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (person_id, file_id, conversation_id)
) STRICT;
CREATE INDEX person_uploads_recent ON person_uploads (person_id, created_at);
CREATE INDEX person_uploads_file ON person_uploads (file_id);
`;
