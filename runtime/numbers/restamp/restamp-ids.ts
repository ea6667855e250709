import { movedId, type NumberMap, type NumberMaps } from '../../../common/numbers/moved-id.ts';
import { rewriteNamedIds, rewriteReferences } from '../../../common/numbers/rewrite-references.ts';
import type { Database } from '../../storage/database.ts';
import { suspendMarking } from '../../sync/records/mark-changes.ts';
import { WakeStore } from '../../tasks/wakes/wake-store.ts';
import { EngineSessionStore } from '../../turns/sessions/engine-session-store.ts';
import type { NumberingResult } from '../merge/numbering-result.ts';
import { keepFormerChatIds } from './former-ids.ts';
import { keepIdMove } from './id-moves.ts';
import { type ReferenceColumn, referenceColumns } from './reference-columns.ts';

/**
 * Stands before a rewritten cell until all are rewritten: swapped ids then never meet in a unique column, and a
 * cell that a cascade has rewritten is not moved again. A noncharacter, which no stored text begins with.
 */
const mark = '\ufdd0';
const maxNeedles = 100;

/** Ids would have to move, at a time when they may not. */
export class IdsWouldMove extends Error {}

/** Rewrites every stored id that carries a changed number, and every reference to one. */
export function restampIds(
  db: Database,
  users: NumberMap,
  devices: NumberMap,
  mayMove = true,
): Pick<NumberingResult, 'restamped' | 'ids'> {
  if (users.size + devices.size === 0) return { restamped: 0, ids: [] };
  const columns = referenceColumns(db);
  const moves = movedIds(db, columns, { users, devices });
  if (moves.size === 0) return { restamped: 0, ids: [] };
  if (!mayMove) throw new IdsWouldMove();

  registerFunctions(db, moves);
  const needles = [...[...users.keys()].map((n) => `${n}.`), ...[...devices.keys()].map((n) => `.${n}.`)];
  return db.tx(() => {
    db.exec('PRAGMA defer_foreign_keys = ON');
    const markers = suspendMarking(db);
    // Where no id takes the place of another that moves, each cell is written once.
    const inSteps = [...moves.values()].some((id) => moves.has(id));
    const changed = columns.map((at) => ({
      ...at,
      cells: rewriteColumn(db, at, needles.length > maxNeedles ? ['.'] : needles, inSteps),
    }));
    for (const at of changed) if (at.cells > 0 && inSteps) unmarkColumn(db, at);
    markers.resume();
    keepFormerChatIds(db, moves);
    keepIdMove(db, { users, devices });
    new WakeStore(db).renameWaiting();
    // An engine's own sessions have read the old ids. The next turns start from what the database says.
    new EngineSessionStore(db).removeAll();
    return { restamped: changed.reduce((sum, { cells }) => sum + cells, 0), ids: [...moves] };
  });
}

/** Only ids of records that exist: anything else of that shape may be a version number. */
function movedIds(db: Database, columns: ReferenceColumn[], maps: NumberMaps): Map<string, string> {
  const moves = new Map<string, string>();
  for (const { table, column } of columns.filter(({ holdsIds }) => holdsIds)) {
    const sql = `SELECT ${column} AS id FROM ${table} WHERE ${column} GLOB '[1-9]*.[0-9]*.[1-9]*'`;
    for (const { id } of db.all<{ id: string }>(sql)) {
      const moved = movedId(id, maps);
      if (moved !== id) moves.set(id, moved);
    }
  }
  return moves;
}

function registerFunctions(db: Database, moves: Map<string, string>): void {
  // Null for a cell that stays as it is.
  db.raw.function('ot_restamp_mark', { deterministic: true }, (cell, isAgentsText) => {
    if (typeof cell !== 'string' || cell.startsWith(mark)) return null;
    const rewritten = (isAgentsText ? rewriteNamedIds : rewriteReferences)(cell, moves);
    return rewritten === cell ? null : mark + rewritten;
  });
  db.raw.function('ot_restamp_unmark', { deterministic: true }, (cell) => String(cell).slice(mark.length));
}

function rewriteColumn(db: Database, at: ReferenceColumn, needles: string[], inSteps: boolean): number {
  const { table, column, isAgentsText } = at;
  const marked = `ot_restamp_mark(${column}, ${isAgentsText})`;
  const hasNeedle = needles.map(() => `instr(${column}, ?)`).join(' OR ');
  const value = inSteps ? marked : `ot_restamp_unmark(${marked})`;
  return db.run(`${updateOf(table)} SET ${column} = ${value} WHERE (${hasNeedle}) AND ${marked} NOT NULL`, needles)
    .changes;
}

function unmarkColumn(db: Database, { table, column }: ReferenceColumn): void {
  db.run(`${updateOf(table)} SET ${column} = ot_restamp_unmark(${column}) WHERE instr(${column}, ?) = 1`, [mark]);
}

/** What was noted about a record that is gone gives way to what is noted about the one that gets its id. */
function updateOf(table: string): string {
  return table === '"kv"' ? 'UPDATE OR REPLACE "kv"' : `UPDATE ${table}`;
}
