import { expect, onTestFinished, test } from 'vitest';
import { Database } from './database.ts';

function open(): { db: Database; names: () => unknown[] } {
  const db = new Database(':memory:');
  onTestFinished(() => db.close());
  db.exec('CREATE TABLE t (name TEXT PRIMARY KEY, next TEXT REFERENCES t DEFERRABLE INITIALLY DEFERRED)');
  return { db, names: () => db.all('SELECT name FROM t').map((row) => row.name) };
}

test('a failing inner transaction undoes only its own writes and announcements', () => {
  const { db, names } = open();
  const announced: string[] = [];
  const add = (name: string) => {
    db.run('INSERT INTO t (name) VALUES (?)', [name]);
    db.afterCommit(() => announced.push(name));
  };
  db.tx(() => {
    add('outer');
    expect(() => db.tx(() => [add('inner'), add('outer')])).toThrow(/UNIQUE/);
    expect(announced).toEqual([]);
  });
  expect([names(), announced]).toEqual([['outer'], ['outer']]);
});

test('a step after the commit that fails takes no other step along', () => {
  const { db, names } = open();
  const announced: string[] = [];
  const write = () =>
    db.tx(() => {
      db.run("INSERT INTO t (name) VALUES ('kept')");
      db.afterCommit(() => JSON.parse('{'));
      db.afterCommit(() => announced.push('kept'));
    });
  expect(write).toThrow(SyntaxError);
  expect([names(), announced]).toEqual([['kept'], ['kept']]);
});

test('what waits for the end of a transaction is written with it, or undone with the part that wanted it', () => {
  const { db, names } = open();
  const later = (name: string) => db.beforeCommit(() => db.run('INSERT INTO t (name) VALUES (?)', [name]));
  db.tx(() => {
    later('outer');
    expect(() =>
      db.tx(() => {
        later('inner');
        throw new Error('undone');
      }),
    ).toThrow('undone');
    expect(names()).toEqual([]);
  });
  expect(names()).toEqual(['outer']);
  expect(() => db.tx(() => [db.run("INSERT INTO t (name) VALUES ('a')"), later('outer')])).toThrow(/UNIQUE/);
  db.tx(() => {});
  expect(names()).toEqual(['outer']);
});

test.each([
  ['a commit that fails', (db: Database) => db.run("INSERT INTO t VALUES ('a', 'missing')")],
  ['work that waits', async (db: Database) => db.run("INSERT INTO t VALUES ('a', NULL)")],
  [
    'work that goes on after SQLite gave the transaction up',
    (db: Database) => {
      expect(() => db.tx(() => db.run("INSERT OR ROLLBACK INTO t (name) VALUES ('a'), ('a')"))).toThrow(/UNIQUE/);
      db.run("INSERT INTO t VALUES ('half', NULL)");
    },
  ],
])('%s is rolled back and the connection stays usable', (_, work) => {
  const { db, names } = open();
  expect(() => db.tx(() => work(db))).toThrow();
  db.tx(() => db.run("INSERT INTO t VALUES ('b', NULL)"));
  expect(names()).toEqual(['b']);
});
