import { movedId, type NumberMap, type NumberMaps } from '../../../common/numbers/moved-id.ts';
import type { Database } from '../../storage/database.ts';
import { EngineSessionStore } from '../../storage/runs/engine-session-store.ts';
import { suspendMarking } from '../../storage/sync-units/mark-changes.ts';
import { WakeStore } from '../../tasks/wakes/wake-store.ts';
import type { NumberingResult } from '../merge/numbering-result.ts';
import { CellRewriter } from './cell-rewriter.ts';
import { keepFormerChatIds } from './former-ids.ts';
import { keepIdMove } from './id-moves.ts';
import { JournalMoves } from './journal-moves.ts';
import { isInJournal, type ReferenceColumn, referenceColumns } from './reference-columns.ts';

/** Ids would have to move, at a time when they may not. */
export class IdsWouldMove extends Error {}

/**
 * Rewrites every stored id that carries a changed number, and every reference to one. The steps of the agents' runs, nearly
 * all of an old company's data file, follow afterwards by `JournalMoves`.
 */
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

  return db.tx(() => {
    const journal = new JournalMoves(db);
    journal.followAll();
    db.exec('PRAGMA defer_foreign_keys = ON');
    const markers = suspendMarking(db);
    const restamped = new CellRewriter(db, moves).rewrite(columns.filter((at) => !isInJournal(at)));
    markers.resume();
    keepFormerChatIds(db, moves);
    keepIdMove(db, { users, devices });
    journal.note([...moves]);
    new WakeStore(db).renameWaiting();
    // An engine's own sessions have read the old ids. The next turns start from what the database says.
    new EngineSessionStore(db).removeAll();
    return { restamped, ids: [...moves] };
  });
}

/** Only ids of records that exist: anything else of that shape may be a version number. */
function movedIds(db: Database, columns: ReferenceColumn[], maps: NumberMaps): Map<string, string> {
  const moves = new Map<string, string>();
  for (const { table, column } of columns.filter(({ holdsIds }) => holdsIds)) {
    // By the index, in which other ids are far away.
    const sql = `SELECT ${column} AS id FROM ${table} WHERE ${column} > '1' AND ${column} < ':'`;
    for (const { id } of db.all<{ id: string }>(sql)) {
      const moved = movedId(id, maps);
      if (moved !== id) moves.set(id, moved);
    }
  }
  return moves;
}
