import type { Database } from '../database.ts';

/**
 * No company comes that far. What lies beyond was made up by somebody's device, and to count on from the last number that
 * there is would leave none for who joins next.
 */
const farNumber = 100_000_000;

/** From which the next one counts on. */
export function topOf(numbers: Iterable<number>): number {
  let top = 0;
  for (const n of numbers) if (n > top && n < farNumber) top = n;
  return top;
}

export function topIn(db: Database, list: 'users' | 'devices'): number {
  return Number(db.get(`SELECT max(n) AS n FROM ${list} WHERE n < ?`, [farNumber])?.n ?? 0);
}

export function nextAfter(top: number, isTaken: (n: number) => boolean): number {
  let n = top + 1;
  while (isTaken(n)) n++;
  return n;
}
