import { isPlainObject } from '../../common/json.ts';
import type { Clock } from '../../common/time/clock.ts';
import type { Database } from './database.ts';
import type { KvStore } from './kv-store.ts';

/** That it exists means that some agent of the company has really answered. */
interface FirstAnswer {
  at: number;
  cards?: true;
}

const row = ['onboarding', 'first-answer'] as const;

export function readFirstAnswer(kv: KvStore): FirstAnswer | undefined {
  const stored = kv.get(...row);
  if (!isPlainObject(stored)) return undefined;
  return { at: Number(stored.at), ...(stored.cards === true && { cards: true }) };
}

export function saveFirstAnswer(kv: KvStore, record: FirstAnswer): void {
  kv.set(...row, record, record.at);
}

/** A company that others have long worked in gets no first cards from a PC that joins it. */
export function skipFirstAnswer({ kv, clock }: { kv: KvStore; clock: Clock }): void {
  if (!readFirstAnswer(kv)) saveFirstAnswer(kv, { at: clock.now(), cards: true });
}

export function hasPastAnswer(db: Database): boolean {
  const sql = `SELECT 1 FROM messages WHERE author_kind = 'agent' AND run_id IS NOT NULL AND state = 'final'
    AND kind = 'text' AND silent = 0 AND TRIM(body) != '' LIMIT 1`;
  return db.get(sql) !== undefined;
}
