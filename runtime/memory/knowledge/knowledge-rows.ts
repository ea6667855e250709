import { batchesOf } from '../../../common/batches.ts';
import type { Row } from '../../../common/columns.ts';
import {
  boolToInt,
  dropUndefined,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  orNull,
  textOrUndefined,
  toJson,
} from '../../../common/columns.ts';
import type {
  KnowledgeItem,
  KnowledgeKind,
  KnowledgeScope,
  KnowledgeSource,
} from '../../../common/records/knowledge.ts';
import type { Database, SqlValue } from '../../storage/database.ts';

// The `knowledge` table: the older versions of notes, and items that came from linked PCs.

type Stored = Omit<KnowledgeItem, 'description'>;

interface Column<Value> {
  name: string;
  read(cell: unknown): Value;
  /** Unless the value stands there as it is. */
  write?(value: Value): SqlValue;
}

const columns: { readonly [Field in keyof Required<Stored>]: Column<Stored[Field]> } = {
  id: { name: 'id', read: String },
  scope: { name: 'scope', read: (cell) => cell as KnowledgeScope },
  scopeId: { name: 'scope_id', read: textOrUndefined },
  kind: { name: 'kind', read: (cell) => cell as KnowledgeKind },
  title: { name: 'title', read: String },
  body: { name: 'body', read: String },
  tags: { name: 'tags', read: (cell) => jsonList<string>(cell), write: toJson },
  source: {
    name: 'source',
    read: (cell) => jsonObject<KnowledgeSource>(cell) ?? { kind: 'agent', trusted: false },
    write: toJson,
  },
  confidence: { name: 'confidence', read: Number },
  pinned: { name: 'pinned', read: intToBool, write: boolToInt },
  validFrom: { name: 'valid_from', read: numberOrUndefined },
  validTo: { name: 'valid_to', read: numberOrUndefined },
  recordedAt: { name: 'recorded_at', read: Number },
  expiredAt: { name: 'expired_at', read: numberOrUndefined },
  supersedes: { name: 'supersedes', read: textOrUndefined },
  createdBy: { name: 'created_by', read: String },
  uses: { name: 'uses', read: Number },
  lastUsedAt: { name: 'last_used_at', read: numberOrUndefined },
};
const eachColumn = Object.entries(columns) as [keyof Stored, Column<unknown>][];
const columnNames = eachColumn.map(([, { name }]) => name).join(', ');
const idsPerStatement = 200;
const maxChainIds = 1000;

function itemFromRow(row: Row): KnowledgeItem {
  const item = Object.fromEntries(eachColumn.map(([field, { name, read }]) => [field, read(row[name])]));
  return dropUndefined(item as unknown as KnowledgeItem);
}

export function knowledgeRow(db: Database, id: string): Row | undefined {
  return db.get(`SELECT ${columnNames} FROM knowledge WHERE id = ?`, [id]);
}

export function rowItem(db: Database, id: string | undefined): KnowledgeItem | undefined {
  const row = id === undefined ? undefined : knowledgeRow(db, id);
  return row && itemFromRow(row);
}

export function insertKnowledgeRow(db: Database, item: KnowledgeItem): void {
  const values = eachColumn.map(([field, { write }]) => orNull(write ? write(item[field]) : (item[field] as SqlValue)));
  db.run(`INSERT INTO knowledge (${columnNames}) VALUES (${values.map(() => '?')})`, values);
}

export function deleteKnowledgeRows(db: Database, ids: readonly string[]): void {
  for (const batch of batchesOf(ids, idsPerStatement)) {
    db.run('DELETE FROM knowledge_fts WHERE knowledge_id IN (SELECT value FROM json_each(?))', [toJson(batch)]);
    db.run('DELETE FROM knowledge WHERE id IN (SELECT value FROM json_each(?))', [toJson(batch)]);
  }
}

export function expireRow(db: Database, id: string, at: number): void {
  db.run('UPDATE knowledge SET expired_at = ? WHERE id = ?', [at, id]);
}

export function pinRow(db: Database, id: string, pinned: boolean): void {
  db.run('UPDATE knowledge SET pinned = ? WHERE id = ?', [boolToInt(pinned), id]);
}

/** A note's older versions, or a row's successors; oldest first. */
export function rowsSuperseding(db: Database, id: string): KnowledgeItem[] {
  // Ids are random, so of two versions of one millisecond only the order of writing tells the older.
  return db
    .all(`SELECT ${columnNames} FROM knowledge WHERE supersedes = ? ORDER BY recorded_at, rowid`, [id])
    .map(itemFromRow);
}

export function moveVersions(db: Database, fromId: string, toId: string): void {
  db.run('UPDATE knowledge SET supersedes = ? WHERE supersedes = ?', [toId, fromId]);
}

/** The ids of all rows that are tied to this one, side branches too. */
export function versionChain(db: Database, start: KnowledgeItem): string[] {
  const chain = new Map([[start.id, start]]);
  for (const { id, supersedes } of chain.values()) {
    for (const row of [rowItem(db, supersedes), ...rowsSuperseding(db, id)]) {
      if (row && chain.size < maxChainIds) chain.set(row.id, row);
    }
  }
  return [...chain.keys()];
}

/** One line of versions through this row, oldest first. */
export function versionLine(db: Database, start: KnowledgeItem): KnowledgeItem[] {
  const seen = new Set([start.id]);
  const walk = (step: (from: KnowledgeItem) => KnowledgeItem | undefined) => {
    const rows: KnowledgeItem[] = [];
    for (let row = step(start); row && !seen.has(row.id); row = step(row)) {
      seen.add(row.id);
      rows.push(row);
    }
    return rows;
  };
  return [
    ...walk(({ supersedes }) => rowItem(db, supersedes)).reverse(),
    start,
    ...walk(({ id }) => rowsSuperseding(db, id)[0]),
  ];
}

/** The person's own words keep all their versions. */
export function versionsExpiredBefore(db: Database, cutoff: number, limit: number): string[] {
  const sql = "SELECT id FROM knowledge WHERE expired_at < ? AND scope != 'reference' ORDER BY expired_at LIMIT +?";
  return db.all<{ id: string }>(sql, [cutoff, limit]).map(({ id }) => id);
}

export function pathOfOldId(db: Database, id: string): string | undefined {
  return textOrUndefined(db.get('SELECT value FROM meta WHERE key = ?', [`memory.old-id.${id}`])?.value);
}
