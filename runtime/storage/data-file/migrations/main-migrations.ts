import { giveNumbers } from '../../numbers/give-numbers.ts';
import type { Migration } from '../migration.ts';
import { addColumns } from './add-columns.ts';
import { devicesInUse } from './devices-in-use.ts';
import { linkTokenDevices } from './link-token-devices.ts';
import { managedPaths } from './managed-paths.ts';
import { memberMoves } from './member-moves.ts';
import { partTimes } from './part-times.ts';
import { personOwnerNull } from './person-owner-null.ts';
import { plannedMentions } from './planned-mentions.ts';
import { stateWithoutQuirks } from './state-without-quirks.ts';
import { syncMarks } from './sync-marks.ts';
import { syncUnits } from './sync-units.ts';
import { tasksOutOfChats } from './tasks-out-of-chats.ts';
import { threadsToSubChats } from './threads-to-sub-chats.ts';

/** What follows the baseline, in order. A new one goes at the end and raises `currentSchema`. */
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
];
