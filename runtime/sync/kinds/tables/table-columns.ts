import { toJson } from '../../../../common/columns.ts';
import { isPlainObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { Database, SqlValue } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import { addUnmarked } from '../../../storage/sync-units/mark-changes.ts';
import { type RecordTable, type SharedTable, sharedTables } from '../../shared-tables.ts';

const idsAtOnce = 1000;
/** By table and id: the cells of columns that only a newer version of the app has. */
const newer = 'sync.newer';

/** Stores a new row, and gives its place in the table. */
export type InsertWhole = (
  id: string,
  state: JsonObject,
  local: Record<string, SqlValue>,
) => number | bigint | undefined;

/** The columns of one shared table that travel. */
export class TableColumns {
  readonly #key: string;
  readonly #names: readonly string[];
  readonly #select: string;
  readonly #selectMany: string;
  readonly #exists: string;
  readonly #insertWhole = new Map<string, string>();
  /** The columns that hold JSON, and whether that is a list. */
  readonly #json: ReadonlyMap<string, boolean>;
  readonly #known: ReadonlySet<string>;
  readonly #kv: KvStore;
  #hasNewer: boolean;

  constructor(
    private readonly db: Database,
    readonly table: RecordTable,
  ) {
    const { key = 'id', local = [] }: SharedTable = sharedTables[table];
    this.#key = key;
    const all = db.all<{ name: string; empty: string | null }>(
      'SELECT name, dflt_value AS empty FROM pragma_table_info(?)',
      [table],
    );
    // The times of a record's parts go beside it.
    this.#known = new Set([...all.map(({ name }) => name), 'times']);
    this.#kv = new KvStore(db);
    this.#hasNewer = this.#kv.keys(newer, `${table}/`).length > 0;
    const columns = all.filter(({ name }) => !local.includes(name));
    this.#names = columns.map(({ name }) => name);
    this.#json = new Map(
      columns.flatMap(({ name, empty }) => (empty === "'{}'" || empty === "'[]'" ? [[name, empty === "'[]'"]] : [])),
    );
    this.#select = `SELECT ${this.#names.map(quoted).join(', ')} FROM ${table} WHERE ${key} = ?`;
    this.#selectMany = `SELECT ${this.#names.map(quoted).join(', ')} FROM ${table}
      WHERE ${key} IN (SELECT value FROM json_each(?))`;
    this.#exists = `SELECT 1 FROM ${table} WHERE ${key} = ?`;
  }

  row(id: string): JsonObject | undefined {
    const row = this.db.get<JsonObject>(this.#select, [id]);
    return row && this.#hasNewer ? { ...row, ...this.#kv.get<JsonObject>(newer, `${this.table}/${id}`) } : row;
  }

  /** Each as `row` gives it. */
  rows(ids: readonly string[]): Map<string, JsonObject> {
    if (this.#hasNewer) return new Map();
    const rows = this.db.all<JsonObject>(this.#selectMany, [toJson(ids)]);
    return new Map(rows.map((row) => [String(row[this.#key]), row]));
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
    this.#keepNewer(id, state);
  }

  hasAny(ids: readonly string[]): boolean {
    const sql = `SELECT 1 FROM ${this.table} WHERE ${this.#key} IN (SELECT value FROM json_each(?)) LIMIT 1`;
    return this.db.get(sql, [toJson(ids)]) !== undefined;
  }

  /**
   * One statement for all new rows. Nothing when the state is not that of a whole row in the form that this version has.
   */
  readonly insertWhole: InsertWhole = (id, state, local) => {
    if (this.#hasNewer) return undefined;
    const cells: SqlValue[] = [];
    for (const name of this.#names) {
      const cell = name === this.#key ? id : state[name];
      if (cell === undefined || (cell !== null && typeof cell === 'object')) return undefined;
      if (this.#json.has(name) && !isJson(cellOf(cell), this.#json.get(name))) return undefined;
      cells.push(cellOf(cell));
    }
    for (const name in state) if (!this.#known.has(name) && state[name] !== undefined) return undefined;
    cells.push(...Object.values(local));
    const sql = this.#wholeSql(Object.keys(local));
    return addUnmarked(this.db, () => this.db.run(sql, cells).lastInsertRowid);
  };

  #wholeSql(local: readonly string[]): string {
    const known = this.#insertWhole.get(local.join());
    if (known) return known;
    const names = [...this.#names, ...local].map(quoted);
    const sql = `INSERT INTO ${this.table} (${names}) VALUES (${names.map(() => '?')})`;
    this.#insertWhole.set(local.join(), sql);
    return sql;
  }

  /** What the state does not name stays. */
  update(id: string, state: JsonObject): void {
    this.#keepNewer(id, state);
    const { [this.#key]: _, ...cells } = this.#cells(state);
    const names = Object.keys(cells);
    if (names.length === 0) return;
    const sql = `UPDATE ${this.table} SET ${names.map((name) => `${quoted(name)} = ?`)} WHERE ${this.#key} = ?`;
    this.db.run(sql, [...Object.values(cells), id]);
  }

  /** After an update of the app. */
  takeKept(): void {
    if (!this.#hasNewer) return;
    for (const { key, value } of this.#kv.list<JsonObject>(newer, `${this.table}/`)) {
      this.#kv.delete(newer, key);
      if (value) this.update(key.slice(this.table.length + 1), value);
    }
  }

  /** An edit made here would empty them for all others, and this PC lack them after its update. */
  #keepNewer(id: string, state: JsonObject): void {
    const cells = Object.entries(state).filter(([name, value]) => value !== undefined && !this.#known.has(name));
    if (cells.length === 0) return;
    this.#kv.set(newer, `${this.table}/${id}`, Object.fromEntries(cells), 0);
    this.#hasNewer = true;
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
