export const chatTables = `
CREATE TABLE conversations (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL,
  title_named INTEGER NOT NULL DEFAULT 0,
  space_id TEXT,
  created_by TEXT NOT NULL,
  pinned INTEGER NOT NULL DEFAULT 0,
  settings TEXT NOT NULL DEFAULT '{}',
  last_message_at INTEGER,
  last_seq INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  archived_at INTEGER
) STRICT;
CREATE INDEX conversations_recent ON conversations (archived_at, pinned, last_message_at);

CREATE TABLE members (
  conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
  member_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  role TEXT NOT NULL DEFAULT 'member',
  read_seq INTEGER NOT NULL DEFAULT 0,
  joined_at INTEGER NOT NULL,
  left_at INTEGER,
  PRIMARY KEY (conversation_id, member_id)
) STRICT;
CREATE INDEX members_member ON members (member_id, left_at);

CREATE TABLE messages (
  id TEXT PRIMARY KEY,
  conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
  seq INTEGER NOT NULL,
  author_id TEXT NOT NULL,
  author_kind TEXT NOT NULL,
  kind TEXT NOT NULL DEFAULT 'text',
  body TEXT NOT NULL DEFAULT '',
  attachments TEXT NOT NULL DEFAULT '[]',
  mentions TEXT NOT NULL DEFAULT '[]',
  priority TEXT NOT NULL DEFAULT 'normal',
  reply_to TEXT,
  run_id TEXT,
  task_id TEXT,
  state TEXT NOT NULL DEFAULT 'final',
  silent INTEGER NOT NULL DEFAULT 0,
  meta TEXT NOT NULL DEFAULT '{}',
  client_id TEXT,
  created_at INTEGER NOT NULL,
  edited_at INTEGER,
  UNIQUE (conversation_id, seq)
) STRICT;
CREATE UNIQUE INDEX messages_client ON messages (conversation_id, client_id) WHERE client_id IS NOT NULL;
CREATE INDEX messages_task ON messages (task_id) WHERE task_id IS NOT NULL;
CREATE INDEX messages_files ON messages (conversation_id, attachments) WHERE attachments <> '[]';
CREATE INDEX messages_streaming ON messages (conversation_id) WHERE state = 'streaming';

CREATE VIRTUAL TABLE messages_fts USING fts5(
  message_id UNINDEXED, conversation_id UNINDEXED, text,
  tokenize = 'unicode61 remove_diacritics 2'
);

CREATE TABLE drafts (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations(id) ON DELETE CASCADE,
  text TEXT NOT NULL,
  attachments TEXT NOT NULL DEFAULT '[]',
  updated_at INTEGER NOT NULL,
  secret_ids TEXT NOT NULL DEFAULT '[]'
) STRICT;

CREATE TABLE chat_notes (
  conversation_id TEXT PRIMARY KEY REFERENCES conversations(id) ON DELETE CASCADE,
  text TEXT NOT NULL,
  version INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  updated_by TEXT NOT NULL
) STRICT;

CREATE TABLE bridges (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
  secret_id TEXT NOT NULL,
  external_chat_id TEXT NOT NULL,
  cursor TEXT,
  status TEXT NOT NULL,
  error TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  owner_user_id TEXT,
  owner_name TEXT,
  owner_linked_at INTEGER
) STRICT;
CREATE INDEX bridges_conversation ON bridges (conversation_id);
`;
