import type { Database, SqlValue } from '../../runtime/storage/database.ts';

type Cells = Record<string, SqlValue | object>;

/** Inserts rows given by the columns that matter: other required ones get '' or 0, lists and records become JSON. */
export function insertRows(db: Database, table: string, ...rows: Cells[]): void {
  const required = db.all(`SELECT name, type FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL`, [
    table,
  ]);
  const blank = Object.fromEntries(required.map(({ name, type }) => [name, type === 'TEXT' ? '' : 0]));
  for (const row of rows) {
    const cells = Object.entries<Cells[string]>({ ...blank, ...row });
    db.run(
      `INSERT INTO ${table} (${cells.map(([name]) => `"${name}"`)}) VALUES (${cells.map(() => '?')})`,
      cells.map(([, value]) => (value && typeof value === 'object' ? JSON.stringify(value) : value)),
    );
  }
}

/** The first column of a query to the second, or to the rest when there are more. JSON comes parsed. */
export function lookUp(db: Database, sql: string): Record<string, unknown> {
  const parsed = (cell: unknown) => (typeof cell === 'string' && /^[[{].*[\]}]$/s.test(cell) ? JSON.parse(cell) : cell);
  return Object.fromEntries(
    db.all(sql).map((row) => {
      const [key, ...cells] = Object.values(row);
      return [key, cells.length === 1 ? parsed(cells[0]) : cells.map(parsed)];
    }),
  );
}
