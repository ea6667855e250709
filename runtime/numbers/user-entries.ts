import { dropUndefined } from '../../common/columns.ts';
import { humanId, ownerEntryId } from '../../common/ids.ts';
import type { UserEntry, UserFacts } from '../../common/records/numbers.ts';
import type { Database } from '../storage/database.ts';
import { isMemberUser } from './member-user.ts';
import { ownNumbers } from './stores/device-numbers.ts';
import { type UserRecord, userRecords } from './stores/user-records.ts';
import { ceoNumber, type UserRow, userRows } from './stores/user-rows.ts';

/** The users list, each user as its own record here describes it, else as a peer's list did. */
export function userEntries(db: Database, profileName: string): UserEntry[] {
  const rows = userRows(db);
  const records = userRecords(db);
  const ceo = ceoNumber(db);
  const ownUser = ownNumbers(db)?.user ?? ceo;
  const ownName = profileName.trim() || records.get(humanId)?.name.trim();

  const numbers = new Map(rows.map(({ ref, n }) => [ref, n])).set(ownerEntryId, ceo);
  if (isMemberUser(db, ownUser)) numbers.set(humanId, ownUser);

  return rows.map((row) => {
    const { n, ref, kind, addedAt } = row;
    const record = records.get(ref);
    const { name, role, title, status } = n === ownUser ? ownFacts(row, record, ownName) : othersFacts(row, record);
    const manager = record && ref !== humanId ? numbers.get(record.managerRef || ownerEntryId) : undefined;
    return dropUndefined({
      n,
      ref,
      kind,
      addedAt,
      name,
      role,
      title,
      manager: manager === n ? undefined : manager,
      status,
    });
  });
}

function ownFacts({ ref, facts }: UserRow, record: UserRecord | undefined, ownName: string | undefined): UserFacts {
  if (ref === humanId) return ceoFacts(ownName, record?.title);
  const name = ownName || facts?.name || 'Me';
  return record ?? { name, role: facts?.role ?? 'member', title: facts?.title, status: 'active' };
}

function othersFacts({ ref, facts }: UserRow, record: UserRecord | undefined): UserFacts {
  if (ref === humanId) return ceoFacts(facts?.name, facts?.title);
  return record ?? facts ?? { name: ref, role: 'member', status: 'removed' };
}

function ceoFacts(name: string | undefined, title: string | undefined): UserFacts {
  return { name: name || 'CEO', role: 'ceo', title: title || 'CEO', status: 'active' };
}
