// The people and agents that user numbers stand for, as far as the lists need them.

import type { Row } from '../../../common/columns.ts';
import { maybeText } from '../../../common/records/cells.ts';
import type { UserKind } from '../../../common/records/numbers.ts';
import { recordedFacts, type Said, saidIn, type UserFacts, userFacts } from '../../../common/records/user-facts.ts';
import type { Database } from '../database.ts';

export interface UserRecord {
  facts: UserFacts;
  managerRef?: string;
}

const tables = ['people', 'agents'] as const;
type Table = (typeof tables)[number];

const managers: Record<Table, Said> = {
  people: { columns: ['manager_id'] },
  agents: { columns: ['manager_id', 'person_manager_id'] },
};

/** The columns that are read here: a change of one of them is a change of the lists, too. */
export const listedColumns = tables.map((table) => {
  const said = [managers[table], ...Object.values(userFacts).map((fact): Said => fact[table])];
  return { table, columns: said.flatMap(({ columns }) => columns).join(', ') };
});

const selects = listedColumns.map(({ table, columns }) => ({ table, sql: `SELECT id, ${columns} FROM ${table}` }));

/** By ref. */
export function userRecords(db: Database): Map<string, UserRecord> {
  return new Map(
    selects.flatMap(({ table, sql }) => db.all(sql).map((row) => [String(row.id), recordFromRow(table, row)] as const)),
  );
}

export function userRecord(db: Database, ref: string): UserRecord | undefined {
  for (const { table, sql } of selects) {
    const row = db.get(`${sql} WHERE id = ?`, [ref]);
    if (row) return recordFromRow(table, row);
  }
  return undefined;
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

function recordFromRow(table: Table, row: Row): UserRecord {
  return { facts: recordedFacts(table, row), managerRef: maybeText(saidIn(row, managers[table])) };
}
