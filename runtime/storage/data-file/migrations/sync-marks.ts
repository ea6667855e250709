export const syncMarks = `
CREATE TABLE sync_marks (
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  at INTEGER NOT NULL,
  PRIMARY KEY (kind, key)
) STRICT, WITHOUT ROWID;

CREATE TABLE sync_waiting (
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  col TEXT NOT NULL,
  ref TEXT NOT NULL,
  PRIMARY KEY (kind, key, col)
) STRICT, WITHOUT ROWID;
CREATE INDEX sync_waiting_ref ON sync_waiting (ref);
`;
