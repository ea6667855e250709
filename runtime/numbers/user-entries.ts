import { dropUndefined } from '../../common/columns.ts';
import { humanId, ownerEntryId } from '../../common/ids.ts';
import { once } from '../../common/once.ts';
import type { UserEntry } from '../../common/records/numbers.ts';
import type { UserFacts } from '../../common/records/user-facts.ts';
import type { Database } from '../storage/database.ts';
import { ownNumbers } from '../storage/numbers/device-numbers.ts';
import { type UserRecord, userRecord, userRecords } from '../storage/numbers/user-records.ts';
import { type UserRow, unnamedOwner, userNumberOf, userRows } from '../storage/numbers/user-rows.ts';
import { userNumberHere } from './user-here.ts';

/** The users list, each user as its own record here describes it, else as a peer's list did. */
export function userEntries(db: Database, profileName: () => string): UserEntry[] {
  const rows = userRows(db);
  const records = userRecords(db);
  const numbers = new Map(rows.map(({ ref, n }) => [ref, n]));
  const known = { record: (ref: string) => records.get(ref), number: (ref: string) => numbers.get(ref) };
  return rows.map(entryReader(db, profileName, known));
}

/** The same of one user, without reading all the others. */
export function userEntry(db: Database, profileName: () => string, row: UserRow): UserEntry {
  const known = { record: (ref: string) => userRecord(db, ref), number: (ref: string) => userNumberOf(db, ref) };
  return entryReader(db, profileName, known)(row);
}

interface Known {
  record(ref: string): UserRecord | undefined;
  number(ref: string): number | undefined;
}

function entryReader(db: Database, profileName: () => string, known: Known): (row: UserRow) => UserEntry {
  const ceo = once(() => known.number(humanId) ?? 1);
  const ownUser = ownNumbers(db)?.user ?? ceo();
  const ownName = () => profileName().trim() || known.record(humanId)?.facts.name.trim();
  const human = once(() => userNumberHere(db, humanId));
  const numberOf = (ref: string) => {
    if (ref === ownerEntryId) return ceo();
    return ref === humanId ? human() : known.number(ref);
  };
  return (row) => {
    const { n, ref, kind, addedAt } = row;
    const record = known.record(ref);
    const facts = n === ownUser ? ownFacts(row, record?.facts, ownName()) : othersFacts(row, record?.facts);
    const manager = record && ref !== humanId ? numberOf(record.managerRef || ownerEntryId) : undefined;
    return dropUndefined<UserEntry>({
      n,
      ref,
      kind,
      addedAt,
      ...facts,
      manager: manager === n ? undefined : manager,
    });
  };
}

function ownFacts({ ref, facts }: UserRow, recorded: UserFacts | undefined, ownName: string | undefined): UserFacts {
  if (ref === humanId) return ceoFacts({ ...recorded, name: ownName });
  const known = facts ?? { name: 'Me', role: 'member' };
  return recorded ?? { ...known, name: ownName || known.name, status: 'active' };
}

function othersFacts({ ref, facts }: UserRow, recorded: UserFacts | undefined): UserFacts {
  if (ref === humanId) return ceoFacts(facts);
  return recorded ?? facts ?? { name: ref, role: 'member', status: 'removed' };
}

function ceoFacts(known: Partial<UserFacts> = {}): UserFacts {
  const { name = '', title = '' } = known;
  return { name: name || unnamedOwner, role: 'ceo', title: title || 'CEO', status: 'active' };
}
