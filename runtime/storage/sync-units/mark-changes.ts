import type { Database } from '../database.ts';

const addingUnmarked = new WeakSet<Database>();

/** For a new row that came from another device. */
export function addUnmarked<Added>(db: Database, add: () => Added): Added {
  addingUnmarked.add(db);
  try {
    return add();
  } finally {
    addingUnmarked.delete(db);
  }
}

/** Whether what is added now is this PC's own. */
export function marksAdded(db: Database): boolean {
  return !addingUnmarked.has(db);
}

/** Whether each new record of the kind leaves a mark. */
export function marksNewRecords(db: Database, kind: string): boolean {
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
