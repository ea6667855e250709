import type { Database } from '../../storage/database.ts';

const tablesWithoutIds = ['devices', 'meta', 'sync_marks', 'sync_seen'];
/** A version looks like an id, but is none. */
const versionColumns = ['sync_units.v', 'sync_units.src', 'sync_units.h', 'sync_units.kind'];
/** A removed record is known by its version alone, and one that has yet to come by what names it. */
const idsOfOthers = ['sync_units.key', 'sync_waiting.ref'];
/** What people and agents wrote keeps its words, and a version only looks like a stamp. */
const freeText = new Set(
  `body text title name description summary note status_note instructions error text_preview hint label
   version cli_version`.split(/\s+/),
);

const ofAgentsWork = "assignee_kind <> 'human'";
const ofAgentsPlan = "owner_id <> 'human'";
/**
 * What an agent is told or reminded of in its turns. It acts on the ids in it, so there they follow wherever they stand:
 * else it would write into a chat that is somebody else's now. By column, the rows that are meant.
 */
const agentsTexts: Record<string, string> = {
  'context_items.title': '1',
  'context_items.condensed': '1',
  'schedules.payload': ofAgentsPlan,
  'schedules.title': ofAgentsPlan,
  'splits.brief': '1',
  'tasks.done_when': ofAgentsWork,
  'tasks.ledger': ofAgentsWork,
  'tasks.notes': ofAgentsWork,
  'tasks.title': ofAgentsWork,
  'wakes.note': '1',
  'kv.value': "ns IN ('context-wording', 'repair_notes', 'split-notes', 'subconscious_hints', 'subconscious_trace')",
  'run_items.data': `kind = 'note' OR ${['agents', 'calendar', 'chat', 'context', 'people', 'spaces', 'tasks']
    .map((family) => `name GLOB '${family}.*'`)
    .join(' OR ')}`,
};

export interface ReferenceColumn {
  /** Both quoted for SQL. */
  table: string;
  column: string;
  /** Its values are the ids of records. */
  holdsIds: boolean;
  /** SQL: whether the row's cell is an agent's text. */
  isAgentsText: string;
}

/**
 * Every column that may name a record, read from the schema, so that a table added later is not forgotten. Full-text rows are
 * found by their number, and each write of one indexes its text anew: the ids in them are never read, and stay.
 */
export function referenceColumns(db: Database): ReferenceColumn[] {
  return db
    .all<{ table: string; column: string }>(
      `SELECT t.name AS "table", c.name AS "column"
       FROM pragma_table_list AS t, pragma_table_info(t.name) AS c
       WHERE t.schema = 'main' AND t.type = 'table' AND t.name NOT GLOB 'sqlite_*'
         AND (c.type = '' OR c.type LIKE '%TEXT%')
       ORDER BY t.name, c.cid`,
    )
    .filter(
      ({ table, column }) =>
        !tablesWithoutIds.includes(table) &&
        !versionColumns.includes(`${table}.${column}`) &&
        (!freeText.has(column) || `${table}.${column}` in agentsTexts),
    )
    .map(({ table, column }) => ({
      table: sqlName(table),
      column: sqlName(column),
      // An agent may be in the users list without its record being here.
      holdsIds:
        column === 'id' || (table === 'users' && column === 'ref') || idsOfOthers.includes(`${table}.${column}`),
      isAgentsText: agentsTexts[`${table}.${column}`] ?? '0',
    }));
}

/** What the agents did, step by step. */
export function isInJournal({ table }: ReferenceColumn): boolean {
  return table === '"run_items"';
}

function sqlName(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
