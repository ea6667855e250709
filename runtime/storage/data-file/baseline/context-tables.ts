const countChange = `BEGIN
  UPDATE context_seq SET n = n + 1;
  UPDATE context_items SET changed = (SELECT n FROM context_seq)
  WHERE agent_id = NEW.agent_id AND conversation_id = NEW.conversation_id AND item_id = NEW.item_id;
END`;

/** `changed` grows with every change of a row; the triggers' own update alters it and so fires nothing. */
export const contextChangeCounter = `
CREATE INDEX context_items_changed ON context_items (changed);
CREATE TABLE context_seq (n INTEGER NOT NULL) STRICT;
INSERT INTO context_seq (n) VALUES (0);
CREATE TRIGGER context_items_changed_insert AFTER INSERT ON context_items ${countChange};
CREATE TRIGGER context_items_changed_update AFTER UPDATE ON context_items WHEN NEW.changed = OLD.changed ${countChange};
`;

export const contextTables = `
CREATE TABLE context_items (
  agent_id TEXT NOT NULL,
  conversation_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  run_id TEXT,
  "order" INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  tokens INTEGER NOT NULL DEFAULT 0,
  title TEXT NOT NULL DEFAULT '',
  state TEXT NOT NULL DEFAULT 'keep',
  condensed TEXT,
  pinned_until INTEGER,
  origin_engine TEXT,
  origin_model TEXT,
  ref TEXT,
  applied TEXT NOT NULL DEFAULT 'keep',
  marked_by TEXT,
  mark_reason TEXT,
  marked_at INTEGER,
  bytes INTEGER NOT NULL DEFAULT 0,
  pruned_at INTEGER,
  pc TEXT,
  changed INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE UNIQUE INDEX context_items_id ON context_items (agent_id, conversation_id, item_id);
CREATE UNIQUE INDEX context_items_order ON context_items (agent_id, conversation_id, "order");
CREATE INDEX context_items_ref ON context_items (agent_id, conversation_id, ref) WHERE ref IS NOT NULL;
CREATE INDEX context_items_chat ON context_items (conversation_id);
${contextChangeCounter}`;
