import type { Database } from '../../storage/database.ts';
import { marksAdded } from '../../storage/sync-units/mark-changes.ts';
import { markListChanges } from '../kinds/lists/mark-list-changes.ts';
import { markKvChanges } from '../kinds/mark-kv-changes.ts';
import { markRecordChanges } from '../ledger/mark-record-changes.ts';
import { datingTriggers } from '../parts/part-times.ts';
import { type SharedTable, sharedTables } from '../shared-tables.ts';

/** Marks all that other PCs are to hear of. */
export function markSharedChanges(db: Database, now: () => number): void {
  markChanges(db, now);
  markRecordChanges(db);
  markListChanges(db);
  markKvChanges(db);
}

/**
 * From now on each change of a shared record leaves a mark in the transaction of the write itself, so no change is lost,
 * however the runtime ends. The triggers are those of this connection, made from the schema as it is now.
 */
export function markChanges(db: Database, now: () => number, tables: Record<string, SharedTable> = sharedTables): void {
  db.raw.function('sync_now', { directOnly: false }, () => Math.max(1, Math.floor(now())));
  db.raw.function('sync_marks_new', { directOnly: false }, () => Number(marksAdded(db)));
  const sql = Object.entries(tables).flatMap(([kind, { table = kind, local = [], quiet = [], key, parts = {} }]) => [
    ...triggersOf(db, { table, kind, key, quiet: [...local, ...quiet] }),
    ...Object.entries(parts).flatMap(([part, watched]) => triggersOf(db, { table: part, kind, ...watched })),
  ]);
  db.exec([...sql, ...datingTriggers(db, now, Object.keys(tables))].join('\n'));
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
