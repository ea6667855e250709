import { expect, test } from 'vitest';
import { databaseAt } from '../../tests/support/database-at.ts';
import { insideQuery } from './words-inside.ts';

test('a word is looked for inside others only while that holds nobody up', () => {
  const db = databaseAt();
  const found = (newest: number) => {
    db.run("INSERT INTO messages_fts (rowid, text) VALUES (?, 'Kellertür')", [newest]);
    return insideQuery(db, 'messages_fts', 'ellertur') !== undefined;
  };
  expect([1, 100_001].map(found)).toEqual([true, false]);
});
