/** The script that adds columns, each given as its definition. */
export function addColumns(table: string, ...columns: string[]): string {
  return columns.map((column) => `ALTER TABLE ${table} ADD COLUMN ${column};\n`).join('');
}
