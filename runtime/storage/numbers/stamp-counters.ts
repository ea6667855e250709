// The last counter this PC used in the stamps of each user number.
import type { Database } from '../database.ts';
import { givenBefore } from './given-before.ts';

export function counterOf(db: Database, user: number): number {
  const stored = Number(db.get('SELECT counter FROM stamp_counters WHERE user = ?', [user])?.counter ?? 0);
  return Math.max(stored, givenBefore(db).counter);
}

export function takeCounter(db: Database, user: number): number {
  const { counter: given } = givenBefore(db);
  const sql = `INSERT INTO stamp_counters (user, counter) VALUES (:user, :given + 1)
    ON CONFLICT (user) DO UPDATE SET counter = max(counter, :given) + 1 RETURNING counter`;
  return Number(db.get(sql, { user, given })?.counter);
}

export function raiseCounter(db: Database, user: number, counter: number): void {
  db.run(
    `INSERT INTO stamp_counters (user, counter) VALUES (?, ?)
     ON CONFLICT (user) DO UPDATE SET counter = max(counter, excluded.counter)`,
    [user, counter],
  );
}
