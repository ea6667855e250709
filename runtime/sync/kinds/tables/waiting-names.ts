import type { JsonObject } from '../../../../common/json.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import type { Database } from '../../../storage/database.ts';
import type { RecordTable } from '../../shared-tables.ts';

export interface Namer {
  table: RecordTable;
  id: string;
}

interface NamingColumn {
  table: RecordTable;
  column: string;
  names: RecordTable;
}

/** The columns that may name only a record that is here. */
const namingColumns: NamingColumn[] = [
  { table: 'agents', column: 'manager_id', names: 'agents' },
  { table: 'agents', column: 'space_id', names: 'spaces' },
  { table: 'tasks', column: 'conversation_id', names: 'conversations' },
  { table: 'tasks', column: 'parent_id', names: 'tasks' },
];

const ofRecord = 'kind = ? AND key = ?';

/**
 * A record may come before the one that it names: a task before its chat. The name waits here until then, and other PCs
 * get it as if it stood in its column.
 */
export class WaitingNames {
  constructor(private readonly db: Database) {}

  /** The row with the names that wait. */
  addTo(table: RecordTable, id: string, row: JsonObject): JsonObject {
    const empty = columnsOf(table).filter(({ column }) => row[column] === null);
    if (empty.length === 0) return row;
    const full = { ...row };
    for (const { column, name } of this.#of(table, id)) full[column] ??= name;
    return full;
  }

  /** The state as it can be stored here. */
  setAside(table: RecordTable, id: string, state: JsonObject): JsonObject {
    const columns = columnsOf(table);
    if (columns.length === 0) return state;
    this.db.run(`DELETE FROM sync_waiting WHERE ${ofRecord}`, [table, id]);
    const stored = { ...state };
    for (const { column, names } of columns) {
      const name = state[column];
      if (typeof name !== 'string' || this.#isHere(names, name)) continue;
      this.db.run('INSERT INTO sync_waiting VALUES (?, ?, ?, ?)', [table, id, column, name]);
      stored[column] = null;
    }
    return stored;
  }

  /** The record is here now. Gives those that had named it. */
  arrived(table: RecordTable, id: string): Namer[] {
    if (!namingColumns.some(({ names }) => names === table)) return [];
    const waiting = this.db.all('SELECT kind, key, col FROM sync_waiting WHERE ref = ?', [id]);
    return waiting.flatMap((row) => {
      const at = namingColumns.find(({ column, ...from }) => from.table === row.kind && column === row.col);
      if (at?.names !== table) return [];
      const namer = String(row.key);
      this.db.run(`UPDATE ${at.table} SET ${at.column} = ? WHERE id = ? AND ${at.column} IS NULL`, [id, namer]);
      this.#forget(at, namer);
      return [{ table: at.table, id: namer }];
    });
  }

  /**
   * Before a removal that was made on another PC: whoever names the record goes on naming it. Else parts would go along
   * that were added here meanwhile. Gives those that named it.
   */
  letGo(table: RecordTable, id: string): Namer[] {
    return namingColumns
      .filter(({ names }) => names === table)
      .flatMap(({ table: from, column }) => {
        this.db.run(
          `INSERT INTO sync_waiting SELECT '${from}', id, '${column}', ${column} FROM ${from} WHERE ${column} = ?
           ON CONFLICT DO UPDATE SET ref = excluded.ref`,
          [id],
        );
        const rows = this.db.all(`UPDATE ${from} SET ${column} = NULL WHERE ${column} = ? RETURNING id`, [id]);
        return rows.map((row) => ({ table: from, id: String(row.id) }));
      });
  }

  /** Somebody here may have filled the columns since, or removed the record. */
  settle(table: RecordTable, id: string): void {
    for (const { column } of this.#of(table, id)) {
      const isEmpty = this.db.get(`SELECT 1 FROM ${table} WHERE id = ? AND ${column} IS NULL`, [id]) !== undefined;
      if (!isEmpty) this.#forget({ table, column }, id);
    }
  }

  #of(table: RecordTable, id: string): { column: string; name: string }[] {
    return this.db.all(`SELECT col AS "column", ref AS name FROM sync_waiting WHERE ${ofRecord}`, [table, id]);
  }

  #forget({ table, column }: Pick<NamingColumn, 'table' | 'column'>, id: string): void {
    this.db.run(`DELETE FROM sync_waiting WHERE ${ofRecord} AND col = ?`, [table, id, column]);
  }

  #isHere(table: RecordTable, id: string): boolean {
    if (table === 'conversations') return new ConversationStore(this.db).has(id);
    return this.db.get(`SELECT 1 FROM ${table} WHERE id = ?`, [id]) !== undefined;
  }
}

function columnsOf(table: RecordTable): NamingColumn[] {
  return namingColumns.filter((column) => column.table === table);
}
