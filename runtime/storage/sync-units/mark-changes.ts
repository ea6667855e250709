import { datingTriggers } from '../../sync/parts/part-times.ts';
import { type SharedTable, sharedTables } from '../../sync/shared-tables.ts';
import type { Database } from '../database.ts';

const addingUnmarked = new WeakSet<Database>();

/**
 * From now on each change of a shared record leaves a mark in the transaction of the write itself, so no change is lost,
 * however the runtime ends. The triggers are those of this connection, made from the schema as it is now.
 */
export function markChanges(db: Database, now: () => number, tables: Record<string, SharedTable> = sharedTables): void {
  db.raw.function('sync_now', { directOnly: false }, () => Math.max(1, Math.floor(now())));
  db.raw.function('sync_marks_new', { directOnly: false }, () => (addingUnmarked.has(db) ? 0 : 1));
  const sql = Object.entries(tables).flatMap(([kind, { table = kind, local = [], quiet = [], key, parts = {} }]) => [
    ...triggersOf(db, { table, kind, key, quiet: [...local, ...quiet] }),
    ...Object.entries(parts).flatMap(([part, watched]) => triggersOf(db, { table: part, kind, ...watched })),
  ]);
  db.exec([...sql, ...datingTriggers(db, now, Object.keys(tables))].join('\n'));
}

/** For a new row that came from another device. */
export function addUnmarked<Added>(db: Database, add: () => Added): Added {
  addingUnmarked.add(db);
  try {
    return add();
  } finally {
    addingUnmarked.delete(db);
  }
}

/** Whether each new record of the kind leaves a mark. */
export function isMarked(db: Database, kind: string): boolean {
  const sql = "SELECT 1 FROM sqlite_temp_schema WHERE type = 'trigger' AND name IN (?, ?)";
  return db.get(sql, [`sync_${kind}_${kind}_added`, `sync_${kind}_added`]) !== undefined;
}

/**
 * For changes that every PC makes by itself, such as moving ids: until `resume`, nothing that is written leaves a mark. Within
 * one transaction, or a failure would leave the company without marks.
 */
export function suspendMarking(db: Database): { resume(): void } {
  const triggers = db.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_temp_schema WHERE type = 'trigger'",
  );
  for (const { name } of triggers) db.exec(`DROP TRIGGER temp."${name}"`);
  return {
    resume: () =>
      db.exec(triggers.map(({ sql }) => `${sql.replace('CREATE TRIGGER', 'CREATE TEMP TRIGGER')};`).join('\n')),
  };
}

/** For what a record says and no table holds. */
export function mark(db: Database, kind: string, key: string): void {
  db.run('INSERT INTO sync_marks VALUES (?, ?, sync_now()) ON CONFLICT DO UPDATE SET at = max(at, excluded.at)', [
    kind,
    key,
  ]);
}

/** For a change that concerns this PC alone. */
export function unmark(db: Database, kind: string, key: string): void {
  db.run('DELETE FROM sync_marks WHERE kind = ? AND key = ?', [kind, key]);
}

interface Watched {
  table: string;
  kind: string;
  key?: string;
  quiet?: readonly string[];
}

function triggersOf(db: Database, { table, kind, key = 'id', quiet = [] }: Watched): string[] {
  const columns = db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table]);
  const facts = columns.map(({ name }) => `"${name}"`).filter((name) => !quiet.includes(name.slice(1, -1)));
  // The outer statement's "OR IGNORE" would overrule one of the trigger's own.
  const mark = (row: 'OLD' | 'NEW') =>
    `INSERT INTO sync_marks VALUES ('${kind}', ${row}."${key}", sync_now())
     ON CONFLICT DO UPDATE SET at = max(at, excluded.at);`;
  const differ = facts.map((name) => `OLD.${name} IS NOT NEW.${name}`).join(' OR ');
  const trigger = (name: string, when: string, step: string) =>
    `CREATE TEMP TRIGGER sync_${kind}_${table}_${name} AFTER ${when} BEGIN ${step} END;`;
  return [
    trigger('added', `INSERT ON main."${table}" WHEN sync_marks_new()`, mark('NEW')),
    trigger('changed', `UPDATE OF ${facts} ON main."${table}" WHEN ${differ}`, mark('NEW')),
    trigger('renamed', `UPDATE OF "${key}" ON main."${table}" WHEN OLD."${key}" IS NOT NEW."${key}"`, mark('OLD')),
    trigger('removed', `DELETE ON main."${table}"`, mark('OLD')),
  ];
}
