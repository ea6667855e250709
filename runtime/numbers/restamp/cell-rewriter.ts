import { rewriteNamedIds, rewriteReferences } from '../../../common/numbers/rewrite-references.ts';
import { parseStamp } from '../../../common/stamps.ts';
import type { Database } from '../../storage/database.ts';
import type { ReferenceColumn } from './reference-columns.ts';

/**
 * Stands before a rewritten cell until all are rewritten: swapped ids then never meet in a unique column, and a
 * cell that a cascade has rewritten is not moved again. A noncharacter, which no stored text begins with.
 */
const mark = '\ufdd0';
const fewSources = 4;

/** Lets the ids in stored cells follow. A connection has one at a time. */
export class CellRewriter {
  /** Of these, each cell that may change holds one. */
  readonly #needles: readonly string[];
  readonly #isInSteps: boolean;

  constructor(
    private readonly db: Database,
    moves: ReadonlyMap<string, string>,
  ) {
    this.#needles = needlesOf(moves);
    // Where no id takes the place of another that moves, each cell is written once.
    this.#isInSteps = [...moves.values()].some((id) => moves.has(id));
    const before = this.#isInSteps ? mark : '';
    let last: [cell: string, isAgentsText: unknown, rewritten: string | null] | undefined;
    // Null for a cell that stays as it is. SQLite asks twice in a row for each that changes.
    db.raw.function('ot_rewritten', { deterministic: true }, (cell, isAgentsText) => {
      if (typeof cell !== 'string' || cell.startsWith(mark)) return null;
      // One statement may go on for long.
      db.beforeWrite?.();
      if (last?.[0] === cell && last[1] === isAgentsText) return last[2];
      const rewritten = (isAgentsText ? rewriteNamedIds : rewriteReferences)(cell, moves);
      last = [cell, isAgentsText, rewritten === cell ? null : before + rewritten];
      return last[2];
    });
    // SQLite's own functions would stop at a NUL in the cell.
    db.raw.function('ot_unmarked', { deterministic: true }, (cell) => String(cell).slice(mark.length));
  }

  /** Gives the number of cells that have changed. */
  rewrite(columns: readonly ReferenceColumn[]): number {
    const changed = columns.map((at) => ({ at, cells: this.#rewrite(at, 'TRUE', []) }));
    for (const { at, cells } of changed) if (cells > 0 && this.#isInSteps) this.#unmark(at);
    return changed.reduce((sum, { cells }) => sum + cells, 0);
  }

  /** The same in the rows from `first` up to `end`, which is not among them. */
  rewriteRows(columns: readonly ReferenceColumn[], first: number, end: number): void {
    const changed = columns.filter((at) => this.#rewrite(at, 'rowid >= ? AND rowid < ?', [first, end]) > 0);
    if (this.#isInSteps) for (const at of changed) this.#unmark(at, 'rowid >= ? AND rowid < ?', [first, end]);
  }

  #rewrite({ table, column, isAgentsText }: ReferenceColumn, rows: string, range: number[]): number {
    const rewritten = `ot_rewritten(${column}, ${isAgentsText})`;
    const hasNeedle = this.#needles.map(() => `instr(${column}, ?)`).join(' OR ');
    const sql = `${updateOf(table)} SET ${column} = ${rewritten}
      WHERE ${rows} AND (${hasNeedle}) AND ${rewritten} NOT NULL`;
    return this.db.run(sql, [...range, ...this.#needles]).changes;
  }

  #unmark({ table, column }: ReferenceColumn, rows = 'TRUE', range: number[] = []): void {
    const sql = `${updateOf(table)} SET ${column} = ot_unmarked(${column}) WHERE ${rows} AND instr(${column}, ?) = 1`;
    this.db.run(sql, [...range, mark]);
  }
}

/** Short texts of which every one of the ids holds one, and little else does. */
function needlesOf(moves: ReadonlyMap<string, string>): string[] {
  const stamps = [...moves.keys()].flatMap((id) => parseStamp(id) ?? []);
  const sources = new Set(stamps.map(({ user, device }) => `${user}.${device}.`));
  return [...(sources.size > fewSources ? new Set(stamps.map(({ device }) => `.${device}.`)) : sources)];
}

/** What was noted about a record that is gone gives way to what is noted about the one that gets its id. */
function updateOf(table: string): string {
  return table === '"kv"' ? 'UPDATE OR REPLACE "kv"' : `UPDATE ${table}`;
}
