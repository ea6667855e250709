import { join } from 'node:path';
import { expect, test } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { carryOverIdentity, forgetIdentity } from './keep-identity.ts';

function addDevice(db: Database, id: string, n: number, self = 0): void {
  db.run(
    `INSERT INTO devices (id, name, kind, role, fingerprint, self, n, user_n) VALUES (?, ?, ?, 'home', ?, ?, ?, 1)`,
    [id, id, id === 'phone' ? id : 'pc', id, self, n],
  );
}

/** As it was when the backup was made: the PC "home" with a phone, a colleague, and what is bound to each. */
function fill(db: Database): void {
  db.exec(`
    INSERT INTO kv (ns, key, value, updated_at)
      VALUES ('device', 'identity', 'of the backup', 1), ('company', 'key', 'of the backup', 1);
    INSERT INTO people (id, name, status, created_at, updated_at) VALUES ('mara', 'Mara', 'active', 1, 1);
    INSERT INTO agents (id, name, mode, avatar, skills, model_policy, status, created_by, created_at, updated_at, device_id)
      VALUES ('1.1.1', 'A', 'general', '{}', '[]', '{}', 'idle', 'human', 1, 1, 'home');
    INSERT INTO secrets (id, label, kind, cipher, created_at) VALUES ('bank', 'Bank', 'password', NULL, 1);
    INSERT INTO push_subscriptions (id, endpoint, data, created_at) VALUES ('a', 'a', '{}', 1), ('b', 'b', '{}', 1);`);
  addDevice(db, 'home', 1, 1);
  addDevice(db, 'phone', 2);
  for (const id of ['phone', 'invite', 'tablet']) {
    db.run(`INSERT INTO tokens (id, kind, hash, scope, created_at) VALUES (:id, 'device', :id, '[]', 1)`, { id });
  }
}

const column = (db: Database, sql: string) => db.all(sql).map((row) => Object.values(row).join(' '));

function stateOf(db: Database) {
  return {
    identity: column(db, "SELECT value FROM kv WHERE ns IN ('device', 'company')"),
    devices: column(db, 'SELECT id, self, n, status, revoked_at FROM devices ORDER BY id'),
    open: column(db, 'SELECT id FROM tokens WHERE revoked_at IS NULL ORDER BY id'),
    people: column(db, 'SELECT status FROM people'),
    placed: column(db, 'SELECT device_id FROM agents'),
    pushes: column(db, 'SELECT id FROM push_subscriptions ORDER BY id'),
    secrets: column(db, 'SELECT cipher FROM secrets'),
  };
}

test('a restore keeps who this PC is, and lets nobody back in', () => {
  const file = join(tempFolder(), 'previous.db');
  const previous = databaseAt(undefined, file);
  fill(previous);
  previous.exec(`
    UPDATE kv SET value = 'own';
    UPDATE secrets SET cipher = x'61';
    UPDATE devices SET status = 'revoked', revoked_at = 5 WHERE id = 'phone';
    UPDATE people SET status = 'revoked', revoked_at = 5;
    UPDATE tokens SET revoked_at = 5 WHERE id = 'phone';
    DELETE FROM tokens WHERE id = 'invite';
    DELETE FROM push_subscriptions WHERE id = 'b';`);
  const db = databaseAt();
  fill(db);
  carryOverIdentity(db, file);
  expect(stateOf(db)).toEqual({
    identity: ['own', 'own'],
    devices: ['home 1 1 offline ', 'phone 0 2 revoked 5'],
    open: ['tablet'],
    people: ['revoked'],
    placed: ['home'],
    pushes: ['a'],
    secrets: ['a'],
  });
});

test('a restore undoes no Stop or removal, opens nothing that was closed since, and repeats no turn that has ended', () => {
  const file = join(tempFolder(), 'previous.db');
  const [previous, db] = [databaseAt(undefined, file), databaseAt()];
  for (const each of [previous, db]) {
    fill(each);
    insertRows(each, 'conversations', { id: 'chat', title: 'Chat', created_at: 1, updated_at: 1 });
    for (const id of ['ended', 'cut'])
      insertRows(each, 'runs', { id, agent_id: '1.1.1', trigger: 'message', status: 'running', started_at: 1 });
    for (const id of ['telegram', 'cut']) {
      const ids = { conversation_id: 'chat', secret_id: 'bot', external_chat_id: id };
      insertRows(each, 'bridges', { id, kind: 'telegram', ...ids, status: 'on', created_at: 1, updated_at: 1 });
    }
  }
  const set = (at: Database, ns: string, key: string, value: unknown) => new KvStore(at).set(ns, key, value, 1);
  set(db, 'work', 'resumed', 1);
  set(db, 'settings.security', 'applied', { security: { mode: 'trust' } });
  for (const ns of ['security.grants', 'telegram-unsent']) for (const key of ['open', 'gone']) set(db, ns, key, 'then');
  db.run("UPDATE bridges SET owner_user_id = 'thief'");
  set(previous, 'work', 'stop', { at: 5 });
  set(previous, 'work', 'removed', 'own');
  set(previous, 'settings.security', 'applied', { security: { mode: 'secure' } });
  set(previous, 'security.grants', 'open', 'now');
  set(previous, 'security.grants', 'new', 'now');
  previous.exec(`
    DELETE FROM bridges WHERE id = 'cut';
    UPDATE runs SET status = 'done', ended_at = 2 WHERE id = 'ended';`);
  carryOverIdentity(db, file);
  expect(column(db, "SELECT ns, key, value FROM kv WHERE ns NOT IN ('device', 'company') ORDER BY ns, key")).toEqual([
    'security.grants open "now"',
    'settings.security applied {"security":{"mode":"secure"}}',
    'work removed "own"',
    'work stop {"at":5}',
  ]);
  expect(column(db, 'SELECT id, owner_user_id FROM bridges')).toEqual(['telegram ']);
  // The start ends a turn with such a note, and goes on with the others.
  expect(column(db, 'SELECT id FROM runs WHERE error IS NOT NULL')).toEqual(['ended']);
});

test('a company that moves to another PC leaves the old one behind', () => {
  const file = join(tempFolder(), 'previous.db');
  addDevice(databaseAt(undefined, file), 'other', 1, 1);
  const [onOther, onEmpty] = [databaseAt(), databaseAt()];
  for (const db of [onOther, onEmpty]) {
    fill(db);
    // It may have been stolen since the backup.
    addDevice(db, 'laptop', 3);
  }
  carryOverIdentity(onOther, file);
  forgetIdentity(onEmpty);
  const moved = { identity: [], open: ['invite', 'phone', 'tablet'], people: ['active'], placed: [''], pushes: [] };
  const others = [expect.stringMatching(/^laptop 0 3 revoked \d+$/), 'phone 0 2 offline '];
  expect(stateOf(onEmpty)).toMatchObject({ ...moved, devices: others });
  others.splice(1, 0, 'other 1  offline ');
  expect(stateOf(onOther)).toMatchObject({ ...moved, devices: others });
});
