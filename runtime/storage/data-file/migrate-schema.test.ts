import { expect, test } from 'vitest';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { insertRows, lookUp } from '../../../tests/support/insert-rows.ts';
import { migrateSchema } from './migrate-schema.ts';
import { currentSchema, schemaVersionOf } from './schema-version.ts';

test('a migration without foreign keys may leave references that were broken, but not break one', () => {
  const db = databaseAt();
  insertRows(db, 'conversations', { id: 'chat' });
  db.exec('PRAGMA foreign_keys = OFF');
  insertRows(db, 'drafts', { conversation_id: 'long gone' }, { conversation_id: 'chat' });
  db.exec('PRAGMA foreign_keys = ON');
  const more = [
    { version: currentSchema + 1, name: 'harmless', foreignKeysOff: true, sql: "UPDATE conversations SET title = 'A'" },
    { version: currentSchema + 2, name: 'careless', foreignKeysOff: true, sql: 'DELETE FROM conversations' },
  ];

  expect(() => migrateSchema(db, { more })).toThrow('left 1 broken references (first: drafts#2->conversations/0).');
  expect([schemaVersionOf(db), lookUp(db, 'SELECT id, title FROM conversations')]).toEqual([
    currentSchema + 1,
    { chat: 'A' },
  ]);
  expect(db.get('PRAGMA foreign_keys')).toEqual({ foreign_keys: 1 });
});

test('the triggers count changes of context items and of sealed secrets, and give Codex sign-ins their voice', () => {
  const db = databaseAt();
  insertRows(db, 'context_items', { item_id: 'a', order: 1 }, { item_id: 'b', order: 2 });
  db.exec("UPDATE context_items SET tokens = 5 WHERE item_id = 'a'");
  expect(lookUp(db, 'SELECT item_id, changed FROM context_items')).toEqual({ a: 3, b: 2 });

  insertRows(db, 'secrets', { id: 's' });
  db.exec("UPDATE secrets SET cipher = x'01'; UPDATE secrets SET cipher = x'01', label = 'renamed'");
  expect(db.all('SELECT n FROM catalog_epoch')).toEqual([{ n: 2 }]);

  insertRows(db, 'accounts', { id: 'cli', provider: 'codex', auth: 'cli' }, { id: 'key', provider: 'codex' });
  expect(lookUp(db, 'SELECT id, plan_voice FROM accounts')).toEqual({ cli: 1, key: 0 });
});
