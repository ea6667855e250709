import { newId } from '../../../common/ids.ts';
import type { IdMove } from '../../../common/numbers/id-moves.ts';
import type { NumberMaps } from '../../../common/numbers/moved-id.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';

const place = ['numbers', 'id-moves'] as const;
const maxMoves = 50;

/**
 * The latest moves, oldest first, for clients that were away. They hold numbers alone: an id in here would itself be
 * rewritten by the next move.
 */
export function idMoves(db: Database): IdMove[] {
  return new KvStore(db).get<IdMove[]>(...place) ?? [{ id: '', users: [], devices: [] }];
}

/** Belongs into the transaction that moves the ids. */
export function keepIdMove(db: Database, { users, devices }: NumberMaps): void {
  // Not a count: a restored backup would give the same one again for another move.
  const move: IdMove = { id: newId('mov'), users: [...users], devices: [...devices] };
  new KvStore(db).set(...place, [...idMoves(db), move].slice(-maxMoves), 0);
}
