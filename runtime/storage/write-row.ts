import type { Database, SqlValue } from './database.ts';

export type Columns = Readonly<Record<string, SqlValue>>;

/** Gives the rowid. */
export function insertRow(db: Database, table: string, row: Columns): number | bigint {
  const names = Object.keys(row);
  const sql = `INSERT INTO ${table} ("${names.join('", "')}") VALUES (:${names.join(', :')})`;
  return db.run(sql, row).lastInsertRowid;
}

/** Writes all of `row` but what `lasting` names: that stays as the row was made with it. */
export function updateRow(
  db: Database,
  table: string,
  row: Columns & { id: SqlValue },
  lasting: readonly string[],
): void {
  const names = Object.keys(row).filter((name) => name !== 'id' && !lasting.includes(name));
  const changes = Object.fromEntries(['id', ...names].map((name) => [name, row[name] ?? null]));
  db.run(`UPDATE ${table} SET ${names.map((name) => `"${name}" = :${name}`).join(', ')} WHERE id = :id`, changes);
}
