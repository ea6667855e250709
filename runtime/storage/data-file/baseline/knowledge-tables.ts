export const knowledgeTables = `
CREATE TABLE knowledge (
  id TEXT PRIMARY KEY,
  scope TEXT NOT NULL,
  scope_id TEXT,
  kind TEXT NOT NULL,
  title TEXT NOT NULL,
  body TEXT NOT NULL,
  tags TEXT NOT NULL DEFAULT '[]',
  source TEXT NOT NULL,
  confidence REAL NOT NULL DEFAULT 0.7,
  pinned INTEGER NOT NULL DEFAULT 0,
  valid_from INTEGER,
  valid_to INTEGER,
  recorded_at INTEGER NOT NULL,
  expired_at INTEGER,
  supersedes TEXT,
  created_by TEXT NOT NULL,
  uses INTEGER NOT NULL DEFAULT 0,
  last_used_at INTEGER,
  embedding BLOB,
  embedding_profile TEXT
) STRICT;
CREATE INDEX knowledge_scope ON knowledge (scope, scope_id, expired_at);

CREATE VIRTUAL TABLE knowledge_fts USING fts5(
  knowledge_id UNINDEXED, title, body,
  tokenize = 'unicode61 remove_diacritics 2'
);

CREATE TABLE vector_files (
  id INTEGER PRIMARY KEY,
  key TEXT NOT NULL UNIQUE,
  path TEXT NOT NULL,
  mtime INTEGER NOT NULL,
  size INTEGER NOT NULL,
  model TEXT NOT NULL,
  chunks INTEGER NOT NULL,
  done INTEGER NOT NULL,
  embedded_at INTEGER NOT NULL
) STRICT;
CREATE INDEX vector_files_model ON vector_files (model, embedded_at);

CREATE TABLE vector_chunks (
  rowid INTEGER PRIMARY KEY,
  file_id INTEGER NOT NULL REFERENCES vector_files(id) ON DELETE CASCADE,
  chunk INTEGER NOT NULL,
  line_from INTEGER,
  line_to INTEGER,
  vector BLOB NOT NULL,
  snippet TEXT NOT NULL,
  UNIQUE (file_id, chunk)
) STRICT;
`;
