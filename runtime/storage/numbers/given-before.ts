import { randomInt } from 'node:crypto';
import { existsSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';
import { noteRestored } from '../sync-units/restored.ts';
import { topIn } from './next-number.ts';

/**
 * How far this company had counted in a state that a restore has replaced. Linked PCs and old texts may still know what
 * was given then, so counters only ever rise.
 */
interface GivenBefore {
  counter: number;
  device: number;
  /** Not in older notes. */
  user?: number;
}

const place = ['numbers', 'given-before'] as const;
/** More than a company makes of one kind in years. */
const unknownCount = 1_000_000;

export function givenBefore(db: Database): GivenBefore {
  return new KvStore(db).get<GivenBefore>(...place) ?? { counter: 0, device: 0 };
}

/** Lets the restored company count on from where it stood, and where the one that it replaces did. */
export function countOn(db: Database, replacedFile: string, now: number): void {
  const own = givenIn(db);
  const replaced = existsSync(replacedFile)
    ? (attempt(() => readFrom(replacedFile)) ?? { ...own, counter: own.counter + leap() })
    : own;
  const given: GivenBefore = {
    counter: Math.max(own.counter, replaced.counter),
    device: Math.max(own.device, replaced.device),
    user: Math.max(own.user, replaced.user),
  };
  new KvStore(db).set(...place, given, now);
  noteRestored(db, now);
}

/** For data that may be older than what others know of it, or go on elsewhere too: nobody can tell how far that has counted. */
export function countFarOn(db: Database, now: number): void {
  const own = givenIn(db);
  new KvStore(db).set(...place, { ...own, counter: own.counter + leap() }, now);
  noteRestored(db, now);
}

/** Different each time: two copies of the same data, or one that is put back twice, would count on alike. */
export function leap(): number {
  return unknownCount + randomInt(unknownCount);
}

function readFrom(file: string): Required<GivenBefore> {
  const db = new Database(file, { damaged: true });
  try {
    return givenIn(db);
  } finally {
    db.close();
  }
}

/** A backup may be older than the numbers themselves. */
function givenIn(db: Database): Required<GivenBefore> {
  const before = givenBefore(db);
  const counter = attempt(() => db.get('SELECT max(counter) AS n FROM stamp_counters'))?.n;
  const top = (list: 'users' | 'devices') => attempt(() => topIn(db, list)) ?? 0;
  return {
    counter: Math.max(before.counter, Number(counter ?? 0)),
    device: Math.max(before.device, top('devices')),
    user: Math.max(before.user ?? 0, top('users')),
  };
}
