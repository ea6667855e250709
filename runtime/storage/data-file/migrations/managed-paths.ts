export const managedPaths = `
CREATE TABLE managed_paths (
  engine TEXT NOT NULL,
  account_id TEXT NOT NULL,
  session_ref TEXT NOT NULL,
  device_id TEXT NOT NULL DEFAULT '',
  state TEXT NOT NULL,
  masker_version INTEGER NOT NULL,
  cli_version TEXT,
  transcript TEXT,
  transcript_bytes INTEGER,
  tail_sha256 TEXT,
  catalog_epoch INTEGER NOT NULL DEFAULT 0,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (engine, account_id, session_ref)
) STRICT;
CREATE INDEX managed_paths_updated ON managed_paths (updated_at);

CREATE TABLE catalog_epoch (n INTEGER NOT NULL) STRICT;
INSERT INTO catalog_epoch (n) VALUES (0);
CREATE TRIGGER catalog_epoch_insert AFTER INSERT ON secrets BEGIN
  UPDATE catalog_epoch SET n = n + 1;
END;
CREATE TRIGGER catalog_epoch_update AFTER UPDATE OF cipher ON secrets WHEN NEW.cipher IS NOT OLD.cipher BEGIN
  UPDATE catalog_epoch SET n = n + 1;
END;
`;
