import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { forgetAppliedSecurity } from '../../storage/settings/applied-security.ts';
import { noteOtherPcsRecords } from '../../sync/records/lost-records.ts';
import { accessOfThen, movedHere } from './after-restore.ts';
import { keepOrders } from './keep-orders.ts';

/** The company's key is sealed for its PC. A company without one gets a new one, under which its devices find it again. */
const identityRows = `(ns, key) IN (VALUES
  ('device', 'identity'), ('device', 'identity-before-recovery'), ('company', 'key'),
  ('pwa', 'vapid'), ('pwa', 'vapid-before-recovery'), ('work', 'removed'), ('work', 'untold'))`;
const deviceColumns = `id, name, kind, role, fingerprint, public_key, addresses, caps, status, self,
  paired_at, last_seen_at, revoked_at`;
const isSamePc = `EXISTS (
  SELECT 1 FROM main.devices AS own JOIN previous.devices AS kept USING (id) WHERE own.self = 1 AND kept.self = 1)`;
const isKnownPc = 'EXISTS (SELECT 1 FROM main.devices JOIN previous.devices AS kept USING (id) WHERE kept.self = 1)';

/** The restored company goes on as this PC, whose database before the restore lies at `previous`. */
export function carryOverIdentity(db: Database, previous: string): void {
  db.run('ATTACH DATABASE ? AS previous', [previous]);
  try {
    db.tx(() => {
      db.exec(`
        DELETE FROM main.kv WHERE ${identityRows};
        INSERT INTO main.kv (ns, key, value, updated_at)
          SELECT ns, key, value, updated_at FROM previous.kv WHERE ${identityRows};
        UPDATE main.secrets SET cipher = (SELECT cipher FROM previous.secrets AS kept WHERE kept.id = secrets.id)
          WHERE cipher IS NULL;`);
      if (db.get(`SELECT 1 WHERE ${isKnownPc}`)) keepOrders(db);
      else leaveOtherPcs(db);
      keepOut(db);
      if (!db.get(`SELECT 1 WHERE ${isSamePc}`)) noteOtherPcsRecords(db, Date.now());
      leavePlace(db, 'WHERE self = 1 AND id NOT IN (SELECT id FROM previous.devices WHERE self = 1)');
      // A PC that the backup knows keeps its number there, which is part of the ids that it gave.
      db.exec(`
        DELETE FROM main.devices WHERE self = 1 AND id NOT IN (SELECT id FROM previous.devices WHERE self = 1);
        INSERT INTO main.devices (${deviceColumns})
          SELECT ${deviceColumns} FROM previous.devices WHERE self = 1
          ON CONFLICT (id) DO UPDATE SET allow = excluded.allow,
            (${deviceColumns}) = (${deviceColumns.replace(/\w+/g, 'excluded.$&')});
        DELETE FROM main.push_subscriptions
          WHERE endpoint NOT IN (SELECT endpoint FROM previous.push_subscriptions);`);
    });
  } finally {
    db.run('DETACH DATABASE previous');
  }
}

/** Whoever has lost access since the backup, with a stolen phone for one, does not get it back. */
function keepOut(db: Database): void {
  db.exec(`
    DELETE FROM main.tokens WHERE id NOT IN (SELECT id FROM previous.tokens) AND ${isSamePc};
    UPDATE main.tokens SET revoked_at = (SELECT revoked_at FROM previous.tokens AS kept WHERE kept.id = tokens.id)
      WHERE revoked_at IS NULL;`);
  for (const table of ['devices', 'people']) {
    db.exec(`
      UPDATE main.${table} SET status = 'revoked', revoked_at = kept.revoked_at FROM previous.${table} AS kept
        WHERE kept.id = ${table}.id AND kept.revoked_at IS NOT NULL AND ${table}.revoked_at IS NULL`);
  }
  // Another PC of the owner's may have yet to hear of it.
  if (db.get("SELECT 1 FROM main.sqlite_schema WHERE name = 'sync_marks'"))
    db.exec(`INSERT OR REPLACE INTO main.sync_marks SELECT 'people', id, revoked_at FROM main.people
      WHERE revoked_at IS NOT NULL`);
}

/**
 * The restored company goes on as the PC of the backup, which is this one. Who has lost access since stood in the damaged
 * data alone.
 */
export function keepIdentityOfBackup(db: Database): void {
  const kv = new KvStore(db);
  kv.set(...accessOfThen, true, Date.now());
  forgetAppliedSecurity(kv);
}

/** The restored company gets a new identity when the runtime starts. */
export function forgetIdentity(db: Database): void {
  db.tx(() => {
    db.exec(`DELETE FROM main.kv WHERE ${identityRows}`);
    noteOtherPcsRecords(db, Date.now());
    leaveOtherPcs(db);
    leavePlace(db, 'WHERE self = 1');
    db.exec('DELETE FROM main.devices WHERE self = 1; DELETE FROM main.push_subscriptions;');
  });
}

/**
 * The company has moved to a PC that its other PCs do not know, so each has to join it anew. Until then none has a right
 * here: the backup may be older than the day on which one of them was stolen.
 */
function leaveOtherPcs(db: Database): void {
  new KvStore(db).set(...movedHere, true, Date.now());
  leavePlace(db, "WHERE kind = 'pc'");
  db.run(
    "UPDATE main.devices SET status = 'revoked', revoked_at = ? WHERE kind = 'pc' AND self = 0 AND revoked_at IS NULL",
    [Date.now()],
  );
}

/** Agents and accounts that were placed on the PC which the backup came from have no place for now. */
function leavePlace(db: Database, devices: string): void {
  for (const table of ['agents', 'accounts']) {
    db.run(`UPDATE main.${table} SET device_id = NULL WHERE device_id IN (SELECT id FROM main.devices ${devices})`);
  }
}
