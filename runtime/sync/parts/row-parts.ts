import { canonicalJson } from '../../../common/canonical-json.ts';
import { jsonObject } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { SharedColumn } from '../../../common/records/shared-column.ts';
import { sharedColumns } from '../../../common/records/shared-columns.ts';
import type { RecordTable } from '../shared-tables.ts';

/** By the name of each part, what it says as text. */
type Parts = ReadonlyMap<string, string>;

interface FieldsColumn {
  column: string;
  /** By its first one, the fields that are changed together. Any other is changed by itself. */
  groups: ReadonlyMap<string, readonly string[]>;
  leaders: ReadonlyMap<string, string>;
}

/** What of a table's rows two PCs may change apart, and both changes stay. */
export class RowParts {
  /** The columns of each part, by its name. */
  readonly #columns: ReadonlyMap<string, readonly string[]>;
  readonly #fields: readonly FieldsColumn[];
  /** Of some columns, the values that are shared. */
  readonly #values: ReadonlyMap<string, readonly string[]>;

  private constructor(table: RecordTable) {
    const columns = Object.entries<SharedColumn>(sharedColumns[table]).filter(
      ([, { with: whole }]) => whole !== 'record',
    );
    this.#values = new Map(columns.flatMap(([column, { values }]) => (values ? [[column, values]] : [])));
    const groups = groupsOf(columns.filter(([, { fields }]) => !fields));
    this.#columns = new Map([...groups.values()].map((group) => [group.join('|'), group]));
    this.#fields = columns.flatMap(([column, { fields }]) => {
      if (!fields) return [];
      const together = groupsOf(Object.entries(fields));
      const leaders = [...together].flatMap(([leader, group]) => group.map((field) => [field, leader] as const));
      return { column, groups: together, leaders: new Map(leaders) };
    });
  }

  static readonly #known = new Map<RecordTable, RowParts | undefined>();

  /** Nothing for a table whose records are one thing each. */
  static of(table: RecordTable): RowParts | undefined {
    if (!RowParts.#known.has(table)) {
      const parts = new RowParts(table);
      RowParts.#known.set(table, parts.names.length > 0 ? parts : undefined);
    }
    return RowParts.#known.get(table);
  }

  /** Without those of fields: which of them a row has, it says itself. */
  get names(): string[] {
    return [...this.#columns.keys()];
  }

  /** The part to which the column belongs. */
  nameOf(column: string): string {
    return this.names.find((name) => this.#columns.get(name)?.includes(column)) ?? column;
  }

  /** The columns that belong to parts. */
  get columns(): string[] {
    return [...[...this.#columns.values()].flat(), ...this.#fields.map(({ column }) => column)];
  }

  /** A column that the row does not have belongs to no part: an older version of the app does not know it. */
  in(row: JsonObject): Parts {
    const parts = new Map<string, string>();
    for (const [name, columns] of this.#columns)
      if (columns.some((column) => row[column] !== undefined))
        parts.set(name, canonicalJson(columns.map((column) => this.#shared(column, row[column]))));
    for (const { column, groups, leaders } of this.#fields) {
      const fields = jsonObject<JsonObject>(row[column]);
      for (const field in fields) {
        const leader = leaders.get(field) ?? field;
        const together = groups.get(leader) ?? [field];
        parts.set(`${column}.${leader}`, canonicalJson(together.map((each) => fields[each] ?? null)));
      }
    }
    return parts;
  }

  /** The parts that are otherwise after those columns have changed. */
  changedBy(cells: readonly (readonly [column: string, before: unknown, after: unknown])[]): string[] {
    const [old, current] = [1, 2].map((at) => this.in(Object.fromEntries(cells.map((cell) => [cell[0], cell[at]]))));
    const names = new Set([...(old?.keys() ?? []), ...(current?.keys() ?? [])]);
    return [...names].filter((name) => old?.get(name) !== current?.get(name));
  }

  #shared(column: string, value: unknown): unknown {
    const values = this.#values.get(column);
    return values && !values.includes(String(value)) ? null : (value ?? null);
  }

  /** Whether the row has a place for that part. */
  has(row: JsonObject, name: string): boolean {
    const columns = this.#columns.get(name) ?? [name.slice(0, name.indexOf('.'))];
    return columns.some((column) => row[column] !== undefined);
  }

  /** `row` with those parts as `other` has them. */
  taking(row: JsonObject, other: JsonObject, names: readonly string[]): JsonObject {
    const taken = { ...row };
    for (const name of names) for (const column of this.#columns.get(name) ?? []) taken[column] = other[column];
    for (const { column, groups } of this.#fields) {
      const own = names.filter((name) => name.startsWith(`${column}.`)).map((name) => name.slice(column.length + 1));
      if (own.length === 0) continue;
      const [fields, others] = [jsonObject<JsonObject>(row[column]), jsonObject<JsonObject>(other[column])];
      const chosen = { ...fields };
      for (const field of own.flatMap((leader) => groups.get(leader) ?? [leader])) chosen[field] = others?.[field];
      // In one order, so that PCs which merge the same have the same.
      taken[column] = canonicalJson(chosen);
    }
    return taken;
  }
}

/** By the first one, those that are changed together. */
function groupsOf(entries: readonly [name: string, { with?: string }][]): Map<string, string[]> {
  const groups = new Map<string, string[]>();
  for (const [name, { with: leader = name }] of entries) groups.set(leader, [...(groups.get(leader) ?? []), name]);
  return groups;
}
