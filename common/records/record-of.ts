import { dropUndefined, type Row } from '../columns.ts';
import type { Cell, Stored } from './cells.ts';

/** By column, whatever is said of it. What the record has of one says `kept`. */
type Columns = Readonly<Record<string, object>>;

/** What the code calls a column: `done_when` is `doneWhen` there. */
export type FieldOf<Column extends string> = Column extends `${infer First}_${infer Rest}`
  ? `${First}${Capitalize<FieldOf<Rest>>}`
  : Column;

export function fieldOf(column: string): string {
  return column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase());
}

type ValueOf<Column> = Column extends { kept: Cell<infer Value> } ? Value : never;
type Kept<Of extends Columns> = { [Name in keyof Of]: Of[Name] extends { kept: unknown } ? Name : never }[keyof Of];
type MayLack<Of extends Columns> = {
  [Name in keyof Of]: undefined extends ValueOf<Of[Name]> ? Name : never;
}[keyof Of];

/** The record that is made of the columns which say what is kept in them. */
export type RecordOf<Of extends Columns> = {
  [Name in Exclude<Kept<Of>, MayLack<Of>> & string as FieldOf<Name>]: ValueOf<Of[Name]>;
} & {
  [Name in Kept<Of> & MayLack<Of> & string as FieldOf<Name>]?: ValueOf<Of[Name]>;
};

type ChangedWith<Column> = Column extends { with: infer First } ? Exclude<First, 'record'> : never;

/** By field: what is changed together with it (`with`). */
export type Companions<Of extends Columns> = {
  [First in ChangedWith<Of[Kept<Of>]> & string as FieldOf<First>]: {
    [Name in Kept<Of> & string as Of[Name] extends { with: First } ? FieldOf<Name> : never]: ValueOf<Of[Name]>;
  };
};

/** Between the rows of a table and its records, as the columns say. */
export class RowForm<Of extends Columns> {
  readonly #kept: readonly { column: string; field: string; cell: Cell<unknown> }[];

  constructor(columns: Of) {
    this.#kept = Object.entries<{ kept?: Cell<unknown> }>(columns).flatMap(([column, { kept }]) =>
      kept ? { column, field: fieldOf(column), cell: kept } : [],
    );
  }

  /** `rest` is what the record has besides, or otherwise. What is absent has no key. */
  read<Rest extends Record<string, unknown>>(row: Row, rest: Rest): Omit<RecordOf<Of>, keyof Rest> & Rest {
    const record: Record<string, unknown> = dropUndefined(rest);
    for (const { column, field, cell } of this.#kept) {
      const value = field in rest ? undefined : cell(row[column]);
      if (value !== undefined) record[field] = value;
    }
    return record as Omit<RecordOf<Of>, keyof Rest> & Rest;
  }

  store(record: RecordOf<Of>): { [Column in Kept<Of> & string]: Stored } {
    const fields = record as Readonly<Record<string, unknown>>;
    const cells = this.#kept.map(({ column, field, cell }) => [column, cell.store(fields[field])]);
    return Object.fromEntries(cells) as ReturnType<typeof this.store>;
  }
}
