import type { Row } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { giveNumbers } from '../../numbers/give-numbers.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';
import type { Migration } from '../migration.ts';
import { addColumns } from './add-columns.ts';
import { linkTokenDevices } from './link-token-devices.ts';
import { partTimes } from './part-times.ts';
import { plannedMentions } from './planned-mentions.ts';

/** A thread anchored at a message becomes a plain sub-chat; a thread of a sub-chat moves up beside it. */
const threadsToSubChats = `
WITH links AS MATERIALIZED (
  SELECT id, settings ->> 'parentId' AS parent_id, json_type(settings, '$.anchorId') IS NOT NULL AS anchored
  FROM conversations WHERE json_valid(settings)
)
UPDATE conversations SET settings = json_remove(
  CASE
    WHEN parent.parent_id IS NOT NULL THEN json_set(settings, '$.parentId', parent.parent_id)
    WHEN thread.parent_id IN (SELECT id FROM conversations) THEN settings
    ELSE json_remove(settings, '$.parentId')
  END,
  '$.anchorId'
)
FROM links AS thread LEFT JOIN links AS parent ON parent.id = thread.parent_id
WHERE thread.id = conversations.id AND thread.anchored;

CREATE INDEX tasks_message ON tasks (message_id) WHERE message_id IS NOT NULL;
`;

/** Tasks that stood in a chat as cards leave it and remember it as their origin. */
const tasksOutOfChats = `
UPDATE tasks SET space_id = chat.space_id
FROM conversations AS chat
WHERE chat.id = tasks.conversation_id AND tasks.space_id IS NULL;

UPDATE tasks SET
  source = 'chat:' || chat.id,
  source_label = iif(trim(chat.title) = '', 'Chat', 'Chat "' || trim(chat.title) || '"'),
  conversation_id = NULL,
  message_id = NULL
FROM conversations AS chat
WHERE chat.id = tasks.conversation_id AND tasks.source IS NULL
  AND (tasks.message_id IS NULL OR (SELECT kind FROM messages WHERE id = tasks.message_id) = 'task');

UPDATE tasks SET ledger = json_remove(ledger, '$.givenIn')
WHERE json_valid(ledger) AND json_type(ledger, '$.givenIn') IS NOT NULL;
`;

const syncUnits = `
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

const syncMarks = `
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

/** A pause becomes a waiting form of its own, and each of the owner's to-dos knows by itself that it has rung. */
const stateWithoutQuirks = `
UPDATE tasks SET waiting_on = json_set(waiting_on, '$.on', 'paused', '$.why', 'Paused')
WHERE status = 'waiting' AND json_valid(waiting_on)
  AND waiting_on ->> 'on' = 'who' AND waiting_on ->> 'why' = 'Paused by you';

UPDATE tasks SET ledger = iif(
  json_valid(ledger),
  json_set(ledger, '$.ringedAt', max(coalesce(ledger ->> 'ringedAt', 0), rung.horizon)),
  json_object('ringedAt', rung.horizon)
)
FROM (
  SELECT CAST(coalesce(
    (SELECT value FROM kv WHERE ns = 'tasks' AND key = 'ringsTo'),
    unixepoch('subsec') * 1000
  ) AS INTEGER) AS horizon
) AS rung
WHERE assignee_kind = 'human' AND status IN ('open', 'waiting') AND "at" <= rung.horizon;

DELETE FROM kv WHERE ns = 'tasks' AND key = 'ringsTo';
`;

const ownersTodos = "assignee_kind = 'human' AND assignee_id = 'human'";

/** When somebody was in a chat before stood in its settings, of which linked PCs keep one version. */
const memberMoves = `
${addColumns('members', 'moves TEXT')}
UPDATE members SET moves = (SELECT json_group_array(move.value * iif(move.key = 1, -1, 1))
    FROM conversations c, json_each(c.settings, '$.stays."' || member_id || '"') AS stay, json_each(stay.value) AS move
    WHERE c.id = conversation_id)
  WHERE conversation_id IN (SELECT id FROM conversations WHERE json_valid(settings) AND settings -> '$.stays' IS NOT NULL);
UPDATE members SET moves = NULL WHERE moves = '[]';
UPDATE conversations SET settings = json_remove(settings, '$.stays')
  WHERE json_valid(settings) AND settings -> '$.stays' IS NOT NULL;
`;

const managedPaths = `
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

/**
 * Until now all devices that the company lists as this person's were open to their things. Those that were in use here stay
 * so: on a member's PC they would be asked about, one after the other, and shut out until then.
 */
const devicesInUse = `
INSERT OR IGNORE INTO kv (ns, key, value, updated_at)
SELECT 'numbers', 'claimed', json_group_array(public_key), max(last_seen_at) FROM devices
WHERE self = 0 AND user_n = (SELECT user_n FROM devices WHERE self = 1)
  AND revoked_at IS NULL AND last_seen_at IS NOT NULL AND public_key <> ''
  AND iif(json_valid(allow), coalesce(allow ->> 'personId', allow ->> 'joinedAs'), NULL) IS NULL
HAVING count(*) > 0;
`;

/** What follows the baseline, in order. A new one goes at the end, and `currentSchema` rises with it. */
export const mainMigrations: Migration[] = [
  { version: 114, name: 'managed-paths', sql: managedPaths },
  { version: 115, name: 'split-pick', sql: addColumns('splits', 'pick TEXT') },
  { version: 116, name: 'calendar-meeting', sql: addColumns('calendar_events', 'meeting TEXT') },
  { version: 117, name: 'tasks-out-of-chats', sql: tasksOutOfChats },
  { version: 118, name: 'state-without-quirks', sql: stateWithoutQuirks },
  { version: 119, name: 'threads-to-sub-chats', sql: threadsToSubChats },
  {
    version: 120,
    name: 'numbers',
    sql: `
      CREATE TABLE users (
        n INTEGER PRIMARY KEY,
        ref TEXT NOT NULL UNIQUE,
        kind TEXT NOT NULL,
        added_at INTEGER NOT NULL,
        added_by INTEGER
      ) STRICT;
      ${addColumns('devices', 'n INTEGER', 'user_n INTEGER', 'added_by INTEGER', 'added_at INTEGER')}
      ${addColumns('devices', 'comm_only INTEGER NOT NULL DEFAULT 0')}
      CREATE UNIQUE INDEX devices_n ON devices (n) WHERE n IS NOT NULL;
      CREATE TABLE stamp_counters (user INTEGER PRIMARY KEY, counter INTEGER NOT NULL) STRICT;`,
  },
  { version: 121, name: 'numbers-convert', run: (db) => giveNumbers(db, Date.now()) },
  { version: 122, name: 'sync-units', sql: syncUnits },
  {
    version: 123,
    name: 'sync-cursors-gone',
    sql: `
      DELETE FROM kv WHERE ns = 'sync'
        OR (ns = 'sync.sent' AND instr(key, '/') = 0)
        OR (ns = 'sync.roster' AND key IN ('subs', 'keys'));`,
  },
  {
    version: 124,
    name: 'record-cursors-gone',
    sql: `
      DELETE FROM kv
      WHERE ns IN ('sync.ledger', 'sync.ledger.owed', 'sync.ledger.start', 'sync.ledger.moved', 'sync.settled');`,
  },
  {
    version: 125,
    name: 'sync-units-order',
    sql: `
      DROP INDEX sync_units_src;
      CREATE INDEX sync_units_order ON sync_units (kind, at, src, c, key);`,
  },
  {
    version: 127,
    name: 'one-company',
    sql: `${addColumns('users', 'facts TEXT')} DELETE FROM sync_seen WHERE device < 0;`,
    run: linkTokenDevices,
  },
  {
    version: 128,
    name: 'check-in',
    sql: `
      DELETE FROM wakes WHERE source = 'not-done';
      DELETE FROM kv WHERE ns = 'library' AND key = 'voter';`,
  },
  { version: 129, name: 'account-hold', sql: addColumns('accounts', 'hold TEXT') },
  { version: 130, name: 'account-plan-voice', sql: addColumns('accounts', 'plan_voice INTEGER NOT NULL DEFAULT 0') },
  { version: 131, name: 'person-owner-null', run: personOwnerNull },
  { version: 132, name: 'account-check-message', sql: addColumns('accounts', 'check_message TEXT') },
  {
    version: 133,
    name: 'schedule-runs',
    sql: `
      CREATE TABLE schedule_runs (
        id INTEGER PRIMARY KEY,
        schedule_id TEXT NOT NULL REFERENCES schedules(id) ON UPDATE CASCADE ON DELETE CASCADE,
        planned_at INTEGER NOT NULL,
        handled_at INTEGER NOT NULL,
        status TEXT NOT NULL CHECK (status IN ('wake-queued', 'sent', 'missed', 'skipped', 'failed')),
        reason TEXT
      ) STRICT;
      CREATE INDEX schedule_runs_recent ON schedule_runs (schedule_id, id DESC);`,
  },
  {
    version: 134,
    name: 'plan-voice-on',
    sql: `
      UPDATE accounts SET plan_voice = 1 WHERE provider = 'codex' AND auth = 'cli';
      CREATE TRIGGER accounts_plan_voice_on AFTER INSERT ON accounts
      WHEN NEW.provider = 'codex' AND NEW.auth = 'cli' AND NEW.plan_voice = 0 BEGIN
        UPDATE accounts SET plan_voice = 1 WHERE id = NEW.id;
      END;`,
  },
  { version: 135, name: 'agent-look', sql: addColumns('agents', 'look TEXT') },
  { version: 136, name: 'wake-woken-by', sql: addColumns('wakes', 'woken_by TEXT') },
  { version: 137, name: 'sync-marks', sql: syncMarks },
  { version: 138, name: 'wake-trips', sql: addColumns('wakes', 'trips TEXT') },
  { version: 139, name: 'wake-key', sql: addColumns('wakes', 'coalesce_key TEXT') },
  { version: 140, name: 'part-times', run: partTimes },
  { version: 141, name: 'devices-in-use', sql: devicesInUse },
  { version: 142, name: 'former-reports', sql: addColumns('agents', 'former_reports TEXT') },
  { version: 143, name: 'draft-ids', sql: addColumns('drafts', 'draft_id TEXT') },
  { version: 144, name: 'wake-idle-returns', sql: addColumns('wakes', 'idle_returns INTEGER') },
  { version: 145, name: 'account-own-server', sql: addColumns('accounts', 'own_server INTEGER') },
  { version: 147, name: 'member-moves', sql: memberMoves },
  { version: 148, name: 'chat-notes-lines', sql: addColumns('chat_notes', "lines TEXT NOT NULL DEFAULT '{}'") },
  { version: 149, name: 'planned-mentions', run: plannedMentions },
  { version: 150, name: 'account-who', sql: addColumns('accounts', 'who TEXT') },
  { version: 151, name: 'read-ahead', sql: addColumns('members', 'read_ahead TEXT') },
];

/** The owner's to-dos name no assignee. A unit that matched its row goes on matching, so no peer sees a change. */
function personOwnerNull(db: Database): void {
  for (const task of db.all<Row & { id: string }>(`SELECT * FROM tasks WHERE ${ownersTodos}`)) {
    const { updated_at: _updatedAt, client_id: _clientId, ...state } = task;
    db.run("UPDATE sync_units SET h = :after WHERE kind = 'tasks' AND key = :id AND h = :before", {
      id: task.id,
      before: canonicalHash(state),
      after: canonicalHash({ ...state, assignee_id: null }),
    });
  }
  db.run(`UPDATE tasks SET assignee_id = NULL WHERE ${ownersTodos}`);
}
