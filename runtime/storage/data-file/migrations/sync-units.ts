export const syncUnits = `
CREATE TABLE sync_units (
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  v TEXT NOT NULL,
  src TEXT NOT NULL,
  c INTEGER NOT NULL,
  at INTEGER NOT NULL,
  gone INTEGER NOT NULL DEFAULT 0,
  h TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (kind, key)
);
CREATE INDEX sync_units_src ON sync_units (src, c);
CREATE INDEX sync_units_gone ON sync_units (gone) WHERE gone = 1;

CREATE TABLE sync_seen (
  device INTEGER NOT NULL,
  src TEXT NOT NULL,
  c INTEGER NOT NULL,
  PRIMARY KEY (device, src)
);
`;
