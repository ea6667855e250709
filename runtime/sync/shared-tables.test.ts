import { expect, test } from 'vitest';
import type { SharedColumn } from '../../common/records/shared-column.ts';
import { sharedColumns } from '../../common/records/shared-columns.ts';
import { databaseAt } from '../../tests/support/database-at.ts';
import { SpendLedger } from '../models/spend/spend-ledger.ts';
import type { OnThisPc } from '../storage/on-this-pc.ts';
import { PeopleStore } from '../storage/people-store.ts';
import { ScheduleStore } from '../tasks/schedules/schedule-store.ts';
import { agentActivityLog } from '../turns/journal/agent-activity-log.ts';
import { RunStore } from '../turns/journal/run-store.ts';
import { contextColumns } from '../turns/ledger/context-item.ts';
import { isRecordTable, namingColumns, type SharedTable, sharedTables } from './shared-tables.ts';

/** These travel by kinds of their own. */
const otherwise = 'devices push_subscriptions secret_groups secrets settings users';
/**
 * What each PC keeps for itself, and how people and agents are told of it. Their readers say that it is of this PC alone, so
 * that no sum, list or "never" is taken for the whole company's.
 */
const told = {
  people_audit: PeopleStore.prototype.auditOf,
  run_items: agentActivityLog,
  runs: RunStore.prototype.msOn,
  schedule_runs: ScheduleStore.prototype.recentRuns,
  spend: SpendLedger.prototype.totals,
} satisfies Record<string, (...given: never[]) => OnThisPc<unknown>>;
/** Of these nobody hears as if they were all: they are this PC's own, or an index. A new table needs a decision. */
const local = `bridges calendar_sources catalog_epoch context_items context_seq drafts engine_sessions
  feedback knowledge_fts kv managed_paths media media_fts messages_fts meta models person_uploads split_groups splits
  stamp_counters sync_marks sync_seen sync_units sync_waiting tasks_fts team_patterns tokens vector_chunks vector_files wakes`;

test('each table is shared with the other PCs, or stays, and whoever tells of it says so', () => {
  const db = databaseAt();
  const watched = Object.entries<SharedTable>(sharedTables);
  const shared = watched.flatMap(([name, { table = name, parts = {} }]) => [table, ...Object.keys(parts)]);
  const tables = db.all<{ name: string }>(`SELECT name FROM pragma_table_list
    WHERE schema = 'main' AND type IN ('table', 'virtual') AND name NOT GLOB 'sqlite_*'`);
  const known = new Set([...shared, ...Object.keys(told), ...`${otherwise} ${local}`.split(/\s+/)]);
  expect(new Set(tables.map(({ name }) => name))).toEqual(known);
});

test('each shared column says with what it is merged, whose it is and who gets it', () => {
  const db = databaseAt();
  const shared = Object.entries<SharedTable>(sharedTables).flatMap(([table, { local = [] }]) =>
    db
      .all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [isRecordTable(table) ? table : ''])
      .flatMap(({ name }) => (local.includes(name) ? [] : `${table}.${name}`)),
  );
  const entries = Object.entries<Record<string, SharedColumn>>(sharedColumns);
  const known = entries.flatMap(([table, columns]) => Object.keys(columns).map((name) => `${table}.${name}`));
  expect(known.sort()).toEqual(shared.sort());
  const context = db.all("SELECT name FROM pragma_table_info('context_items')").map(({ name }) => name);
  expect(Object.keys(contextColumns).sort()).toEqual(context.sort());
  // What is quiet is told of by nobody, so it can only come with something else.
  for (const [table, columns] of entries)
    for (const column of (sharedTables as Record<string, SharedTable>)[table]?.quiet ?? [])
      expect([table, column, columns[column]?.with]).toEqual([table, column, 'record']);
});

test('a name waits for the record that its column refers to', () => {
  const sql = `SELECT f."from" AS "column", f."table" AS names FROM pragma_foreign_key_list(:table) AS f
    JOIN pragma_table_info(:table) AS c ON c.name = f."from" WHERE NOT c."notnull" AND NOT c.pk`;
  const referring = Object.keys(sharedTables).flatMap((table) =>
    databaseAt()
      .all<{ column: string; names: string }>(sql, { table })
      .map(({ column, names }) => `${table}.${column} ${names}`),
  );
  // The calendar shows tasks without an entry of their own.
  const waiting = namingColumns.map(({ table, column, names }) => `${table}.${column} ${names}`);
  expect(referring.sort()).toEqual([...waiting, 'calendar_events.task_id tasks'].sort());
});
