// The people and agents that user numbers stand for, as far as the lists need them.

import { eachField, jsonObject } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { UserFacts, UserKind } from '../../../common/records/numbers.ts';
import { personRole } from '../../../common/records/person.ts';
import { unturned } from '../../../common/text/unturned.ts';
import type { Database } from '../database.ts';

export interface UserRecord extends UserFacts {
  managerRef: string | null;
}

interface RecordRow extends Pick<UserRecord, 'name' | 'status' | 'managerRef'> {
  ref: string;
  title: string;
  scopes: string | null;
}

/** The columns that are read here: a change of one of them is a change of the lists, too. */
export const listedColumns = {
  agents: 'name, role, manager_id, person_manager_id, archived_at',
  people: 'name, title, manager_id, scopes, status',
};

const people = `
  SELECT id AS ref, name, title, manager_id AS managerRef, scopes, iif(status = 'revoked', 'removed', 'active') AS status
  FROM people`;
const agents = `
  SELECT id, name, role, coalesce(manager_id, person_manager_id), NULL, iif(archived_at IS NULL, 'active', 'archived')
  FROM agents`;

/** By ref. */
export function userRecords(db: Database): Map<string, UserRecord> {
  return new Map(db.all<RecordRow>(`${people} UNION ALL ${agents}`).map((row) => [row.ref, recordFromRow(row)]));
}

export function userRecord(db: Database, ref: string): UserRecord | undefined {
  const row = db.get<RecordRow>(`${people} WHERE id = :ref UNION ALL ${agents} WHERE id = :ref`, { ref });
  return row && recordFromRow(row);
}

/** Oldest first. */
export function unnumberedUsers(db: Database): { ref: string; kind: UserKind; addedAt: number }[] {
  return db.all(
    `SELECT * FROM (
       SELECT id AS ref, 'human' AS kind, created_at AS addedAt FROM people
       UNION ALL SELECT id, 'ai', created_at FROM agents
     ) WHERE ref NOT IN (SELECT ref FROM users) ORDER BY addedAt, ref`,
  );
}

function recordFromRow({ name, title, status, managerRef, scopes }: RecordRow): UserRecord {
  const role = personRole(jsonObject<JsonObject>(scopes)?.role);
  return eachField<UserRecord>({ name: unturned(name), role, title: title || undefined, status, managerRef });
}
