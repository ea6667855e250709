import type { Database } from '../../storage/database.ts';

const identityRows = `(ns, key) IN (VALUES
  ('device', 'identity'), ('device', 'identity-before-recovery'), ('pwa', 'vapid'), ('pwa', 'vapid-before-recovery'))`;
const deviceColumns = `id, name, kind, role, fingerprint, public_key, addresses, caps, status, self,
  paired_at, last_seen_at, revoked_at`;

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
      leavePlace(db, 'WHERE self = 1 AND id NOT IN (SELECT id FROM previous.devices WHERE self = 1)');
      db.exec(`
        DELETE FROM main.devices WHERE self = 1;
        INSERT OR REPLACE INTO main.devices (${deviceColumns})
          SELECT ${deviceColumns} FROM previous.devices WHERE self = 1;
        DELETE FROM main.push_subscriptions
          WHERE endpoint NOT IN (SELECT endpoint FROM previous.push_subscriptions);`);
    });
  } finally {
    db.run('DETACH DATABASE previous');
  }
}

/** The restored company gets a new identity when the runtime starts. */
export function forgetIdentity(db: Database): void {
  db.tx(() => {
    db.exec(`DELETE FROM main.kv WHERE ${identityRows}`);
    leavePlace(db, 'WHERE self = 1');
    db.exec('DELETE FROM main.devices WHERE self = 1; DELETE FROM main.push_subscriptions;');
  });
}

/** Agents and accounts that were placed on the PC which the backup came from have no place for now. */
function leavePlace(db: Database, devices: string): void {
  for (const table of ['agents', 'accounts']) {
    db.run(`UPDATE main.${table} SET device_id = NULL WHERE device_id IN (SELECT id FROM main.devices ${devices})`);
  }
}
