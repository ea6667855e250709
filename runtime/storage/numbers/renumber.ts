import { mapped, type NumberMap } from '../../../common/numbers/moved-id.ts';
import type { Database } from '../database.ts';
import { raiseCounter } from './stamp-counters.ts';

/** `owners` is for when devices and counters go to other numbers than the user rows. */
export function renumberUsers(db: Database, users: NumberMap, owners = users): void {
  renumberColumn(db, 'users', 'n', users);
  renumberColumn(db, 'devices', 'user_n', owners);
  // Two counters may meet under one number: the larger stays, so no stamp is made twice.
  const counters = db.all<{ user: number; counter: number }>('DELETE FROM stamp_counters RETURNING user, counter');
  for (const { user, counter } of counters) raiseCounter(db, mapped(owners, user), counter);
}

export function renumberDevices(db: Database, devices: NumberMap): void {
  renumberColumn(db, 'devices', 'n', devices);
  renumberColumn(db, 'devices', 'added_by', devices);
  renumberColumn(db, 'users', 'added_by', devices);
}

/** By way of negative numbers, so that swaps and chains never meet in a unique column. */
function renumberColumn(db: Database, table: 'users' | 'devices', column: string, moves: NumberMap): void {
  if (moves.size === 0) return;
  for (const [from, to] of moves) db.run(`UPDATE ${table} SET ${column} = -1 - ? WHERE ${column} = ?`, [to, from]);
  db.run(`UPDATE ${table} SET ${column} = -1 - ${column} WHERE ${column} < 0`);
}
