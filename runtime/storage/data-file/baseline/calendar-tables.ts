export const calendarTables = `
CREATE TABLE calendar_events (
  id TEXT PRIMARY KEY,
  owner_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  task_id TEXT REFERENCES tasks(id) ON DELETE CASCADE,
  title TEXT,
  notes TEXT,
  start_at INTEGER NOT NULL,
  end_at INTEGER NOT NULL,
  all_day INTEGER NOT NULL DEFAULT 0,
  tz TEXT,
  source_id TEXT NOT NULL DEFAULT 'local',
  external_id TEXT,
  etag TEXT,
  set_by TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'planned',
  read_only INTEGER NOT NULL DEFAULT 0,
  created_by TEXT NOT NULL,
  rev INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
) STRICT;
CREATE INDEX calendar_events_owner_start ON calendar_events (owner_id, start_at);
CREATE INDEX calendar_events_task ON calendar_events (task_id);
CREATE UNIQUE INDEX calendar_events_external ON calendar_events (source_id, external_id);

CREATE TABLE calendar_sources (
  id TEXT PRIMARY KEY,
  owner_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  label TEXT NOT NULL,
  color TEXT,
  visible INTEGER NOT NULL DEFAULT 1,
  writable INTEGER NOT NULL DEFAULT 0,
  secret_id TEXT,
  write_calendar_id TEXT,
  sync_token TEXT,
  pc_device_id TEXT,
  status TEXT NOT NULL DEFAULT 'ok',
  error TEXT,
  last_sync_at INTEGER,
  created_at INTEGER NOT NULL
) STRICT;
CREATE INDEX calendar_sources_owner ON calendar_sources (owner_id);
`;
