import type { Database } from '../../storage/database.ts';

const tablesWithoutIds = ['devices', 'meta'];
/** What people and agents wrote keeps its words, and a version only looks like a stamp. */
const freeText = new Set(
  `body text title name description summary note status_note instructions error text_preview hint label
   version cli_version`.split(/\s+/),
);

export interface ReferenceColumn {
  /** Both quoted for SQL. */
  table: string;
  column: string;
  /** Its values are the ids of records. */
  holdsIds: boolean;
  fullText: boolean;
}

/** Every column that may name a record, read from the schema, so that a table added later is not forgotten. */
export function referenceColumns(db: Database): ReferenceColumn[] {
  return db
    .all<{ table: string; column: string; kind: string }>(
      `SELECT t.name AS "table", c.name AS "column", t.type AS kind
       FROM pragma_table_list AS t, pragma_table_info(t.name) AS c
       WHERE t.schema = 'main' AND t.type IN ('table', 'virtual') AND t.name NOT GLOB 'sqlite_*'
         AND (c.type = '' OR c.type LIKE '%TEXT%')
       ORDER BY t.name, c.cid`,
    )
    .filter(({ table, column }) => !tablesWithoutIds.includes(table) && !freeText.has(column))
    .map(({ table, column, kind }) => ({
      table: sqlName(table),
      column: sqlName(column),
      // An agent may be in the users list without its record being here.
      holdsIds: column === 'id' || (table === 'users' && column === 'ref'),
      fullText: kind === 'virtual',
    }));
}

function sqlName(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
