import { toJson } from '../../../../common/columns.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { Database, SqlValue } from '../../../storage/database.ts';
import { type RecordTable, type SharedTable, sharedTables } from '../../shared-tables.ts';

const idsAtOnce = 1000;

/** The columns of one shared table that travel. */
export class TableColumns {
  readonly #key: string;
  readonly #names: readonly string[];
  readonly #select: string;
  readonly #exists: string;
  /** The columns that hold JSON, and whether that is a list. */
  readonly #json: ReadonlyMap<string, boolean>;

  constructor(
    private readonly db: Database,
    readonly table: RecordTable,
  ) {
    const { key = 'id', local = [] }: SharedTable = sharedTables[table];
    this.#key = key;
    const columns = db
      .all<{ name: string; empty: string | null }>('SELECT name, dflt_value AS empty FROM pragma_table_info(?)', [
        table,
      ])
      .filter(({ name }) => !local.includes(name));
    this.#names = columns.map(({ name }) => name);
    this.#json = new Map(
      columns.flatMap(({ name, empty }) => (empty === "'{}'" || empty === "'[]'" ? [[name, empty === "'[]'"]] : [])),
    );
    this.#select = `SELECT ${this.#names.map(quoted).join(', ')} FROM ${table} WHERE ${key} = ?`;
    this.#exists = `SELECT 1 FROM ${table} WHERE ${key} = ?`;
  }

  row(id: string): JsonObject | undefined {
    return this.db.get<JsonObject>(this.#select, [id]);
  }

  has(id: string): boolean {
    return this.db.get(this.#exists, [id]) !== undefined;
  }

  *ids(): Iterable<string> {
    const sql = `SELECT rowid AS at, ${this.#key} AS id FROM ${this.table} WHERE rowid > ? ORDER BY rowid LIMIT ${idsAtOnce}`;
    for (let after = Number.MIN_SAFE_INTEGER; ; ) {
      const page = this.db.all<{ at: number; id: string }>(sql, [after]);
      for (const { id } of page) yield id;
      after = page.at(-1)?.at ?? after;
      if (page.length < idsAtOnce) return;
    }
  }

  /** `local` are the cells of a new row that each PC gives by itself. */
  insert(id: string, state: JsonObject, local: Record<string, SqlValue> = {}): void {
    const cells = { ...this.#cells(state), ...local, [this.#key]: id };
    const names = Object.keys(cells);
    const sql = `INSERT INTO ${this.table} (${names.map(quoted)}) VALUES (${names.map(() => '?')})`;
    this.db.run(sql, Object.values(cells));
  }

  /** What the state does not name stays. */
  update(id: string, state: JsonObject): void {
    const { [this.#key]: _, ...cells } = this.#cells(state);
    const names = Object.keys(cells);
    if (names.length === 0) return;
    const sql = `UPDATE ${this.table} SET ${names.map((name) => `${quoted(name)} = ?`)} WHERE ${this.#key} = ?`;
    this.db.run(sql, [...Object.values(cells), id]);
  }

  /**
   * Another version of the app may send columns that this one does not have. And one cell that is no JSON would fail
   * every query that looks into that column.
   */
  #cells(state: JsonObject): Record<string, SqlValue> {
    const cells = this.#names.flatMap((name): [string, SqlValue][] => {
      if (state[name] === undefined) return [];
      const cell = cellOf(state[name]);
      return this.#json.has(name) && !isJson(cell, this.#json.get(name)) ? [] : [[name, cell]];
    });
    return Object.fromEntries(cells);
  }
}

function isJson(cell: SqlValue, isList = false): boolean {
  if (cell === (isList ? '[]' : '{}')) return true;
  const value = typeof cell === 'string' ? tryParseJson(cell) : undefined;
  return isList ? Array.isArray(value) : isPlainObject(value);
}

function quoted(name: string): string {
  return `"${name}"`;
}

function cellOf(value: unknown): SqlValue {
  if (value === null || typeof value === 'string' || typeof value === 'number') return value;
  return toJson(value);
}
