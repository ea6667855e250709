import { secondMs } from '../../../common/time/durations.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { leap } from './given-before.ts';
import { counterOf } from './stamp-counters.ts';

const place = ['numbers', 'last-record'] as const;
const beginning = Date.UTC(2025, 0);

/**
 * For the id of a new record: no smaller than the second in which it is made. Data may be set back by whoever has a copy of it,
 * and nothing on this PC tells of that. What is made afterwards still never gets the id of something that only the other PCs
 * know, or the two would become one there.
 */
export function takeRecordCounter(db: Database, user: number, now: number): number {
  const counter = Math.max(lastOf(db, now), counterOf(db, user)) + 1;
  new KvStore(db).set(...place, counter, now);
  return counter;
}

/** The same data may go on elsewhere, too, and make records in the same seconds. */
export function countRecordsFarOn(db: Database, now: number): void {
  new KvStore(db).set(...place, lastOf(db, now) + leap(), now);
}

function lastOf(db: Database, now: number): number {
  const second = Math.floor((now - beginning) / secondMs);
  return Math.max(new KvStore(db).get<number>(...place) ?? 0, second - 1);
}
