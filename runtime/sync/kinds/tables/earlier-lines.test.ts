import { expect, test } from 'vitest';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { makeRoomForEarlierLines } from './earlier-lines.ts';

test('the company’s chats that a member’s PC has already get their room once, and others stay as they are', () => {
  const db = databaseAt();
  for (const id of ['company', 'own']) {
    insertRows(db, 'conversations', { id, last_seq: 2 });
    insertRows(db, 'members', { conversation_id: id, member_id: 'human', read_seq: 1 });
    for (const seq of [1, 2]) insertRows(db, 'messages', { id: `${id} ${seq}`, conversation_id: id, seq });
  }
  insertRows(db, 'kv', { ns: 'sync.origin', key: 'conversations/company', value: '"dev_home"' });
  for (let start = 0; start < 2; start++) makeRoomForEarlierLines(db);
  const sql = `SELECT c.id, last_seq AS last, read_seq AS read, min(seq) AS first FROM conversations c
    JOIN members m ON m.conversation_id = c.id JOIN messages l ON l.conversation_id = c.id GROUP BY c.id ORDER BY c.id`;
  expect(db.all(sql)).toEqual([
    { id: 'company', last: 1_000_002, read: 1_000_001, first: 1_000_001 },
    { id: 'own', last: 2, read: 1, first: 1 },
  ]);
});
