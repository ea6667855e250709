import type { NumberedList } from '../../../common/records/numbers.ts';
import type { Database } from '../database.ts';

interface Registration {
  stampIds: boolean;
  announce(list: NumberedList, n: number): void;
}

// Stores hold only their database, so this is how they find its numbers service. Migrations run without one.
const registrations = new WeakMap<Database, Registration>();

export function registerNumbers(db: Database, registration: Registration): void {
  registrations.set(db, registration);
}

export function stampIdsOn(db: Database): boolean {
  return registrations.get(db)?.stampIds ?? false;
}

/** Goes out once the enclosing transaction is committed. */
export function announceNumber(db: Database, list: NumberedList, n: number): void {
  db.afterCommit(() => registrations.get(db)?.announce(list, n));
}
