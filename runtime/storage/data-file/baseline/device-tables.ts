export const deviceTables = `
CREATE TABLE devices (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  kind TEXT NOT NULL,
  role TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  public_key TEXT,
  addresses TEXT NOT NULL DEFAULT '[]',
  caps TEXT NOT NULL DEFAULT '{}',
  status TEXT NOT NULL DEFAULT 'offline',
  self INTEGER NOT NULL DEFAULT 0,
  paired_at INTEGER,
  last_seen_at INTEGER,
  revoked_at INTEGER,
  allow TEXT NOT NULL DEFAULT '{}'
) STRICT;

CREATE TABLE tokens (
  id TEXT PRIMARY KEY,
  device_id TEXT,
  kind TEXT NOT NULL,
  hash TEXT NOT NULL UNIQUE,
  scope TEXT NOT NULL,
  name TEXT,
  created_at INTEGER NOT NULL,
  expires_at INTEGER,
  last_used_at INTEGER,
  revoked_at INTEGER
) STRICT;

CREATE TABLE push_subscriptions (
  id TEXT PRIMARY KEY,
  device_id TEXT,
  endpoint TEXT NOT NULL UNIQUE,
  data TEXT NOT NULL,
  created_at INTEGER NOT NULL
) STRICT;
`;
