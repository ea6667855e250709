import type { Row } from '../../common/columns.ts';
import type { Database, SqlValue } from './database.ts';

export type Columns = Readonly<Record<string, SqlValue>>;

/** Gives the rowid. */
export function insertRow(db: Database, table: string, row: Columns): number | bigint {
  const names = Object.keys(row);
  const sql = `INSERT INTO ${table} ("${names.join('", "')}") VALUES (:${names.join(', :')})`;
  return db.run(sql, row).lastInsertRowid;
}

/** Between a table and its records. */
export interface TableForm<Kept> {
  table: string;
  /** Columns that stay as the row was made with them. */
  lasting: readonly string[];
  read(row: Row): Kept;
  store(record: Kept): Columns & { id: SqlValue };
}

/**
 * What an update writes of a record. What reads as before stays as it is stored: a later version of the app may have said
 * more there than this one knows.
 */
export function changedColumns<Kept>(db: Database, form: TableForm<Kept>, record: Kept): Columns {
  const row = form.store(record);
  const stored = db.get(`SELECT * FROM ${form.table} WHERE id = ?`, [row.id]);
  const before: Columns = stored ? form.store(form.read(stored)) : {};
  const isChanged = (name: string) => !form.lasting.includes(name) && row[name] !== before[name];
  return Object.fromEntries(Object.entries<SqlValue>(row).filter(([name]) => isChanged(name)));
}

export function updateRow<Kept>(db: Database, form: TableForm<Kept>, record: Kept): void {
  const changes = changedColumns(db, form, record);
  const assignments = Object.keys(changes).map((name) => `"${name}" = :${name}`);
  if (assignments.length === 0) return;
  const { id } = form.store(record);
  db.run(`UPDATE ${form.table} SET ${assignments.join(', ')} WHERE id = :id`, { ...changes, id });
}
