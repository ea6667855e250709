export const mediaTables = `
CREATE TABLE files (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  mime TEXT NOT NULL,
  size INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  text_preview TEXT,
  width INTEGER,
  height INTEGER,
  duration_ms INTEGER,
  refs INTEGER NOT NULL DEFAULT 0
) STRICT;

CREATE TABLE media (
  file_id TEXT PRIMARY KEY REFERENCES files(id) ON DELETE CASCADE,
  conversation_id TEXT,
  kind TEXT NOT NULL,
  mime TEXT NOT NULL,
  name TEXT NOT NULL,
  width INTEGER,
  height INTEGER,
  duration_ms INTEGER,
  pages INTEGER,
  description TEXT,
  tags TEXT,
  described_by TEXT,
  described_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  colors TEXT,
  peak_db REAL,
  rms_db REAL,
  silent INTEGER,
  loudness_partial INTEGER,
  measured_at INTEGER,
  preview_file_id TEXT,
  preview_state TEXT
) STRICT;
CREATE INDEX media_conversation ON media (conversation_id, created_at);
CREATE INDEX media_kind ON media (kind, created_at);
CREATE INDEX media_preview_file ON media (preview_file_id) WHERE preview_file_id IS NOT NULL;

CREATE VIRTUAL TABLE media_fts USING fts5(
  file_id UNINDEXED, name, description, tags,
  tokenize = 'unicode61 remove_diacritics 2'
);
`;
