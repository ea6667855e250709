import { batchesOf } from '../../../common/batches.ts';
import type { Row } from '../../../common/columns.ts';
import {
  boolToInt,
  dropUndefined,
  type EachField,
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
import type { Database } from '../../storage/database.ts';

// The `knowledge` table: the older versions of notes, and items that came from linked PCs.

const columns = `id, scope, scope_id, kind, title, body, tags, source, confidence, pinned, valid_from, valid_to,
  recorded_at, expired_at, supersedes, created_by, uses, last_used_at`;
const idsPerStatement = 200;
const maxChainIds = 1000;

function itemFromRow(row: Row): KnowledgeItem {
  return dropUndefined({
    id: String(row.id),
    scope: row.scope as KnowledgeScope,
    scopeId: textOrUndefined(row.scope_id),
    kind: row.kind as KnowledgeKind,
    title: String(row.title),
    body: String(row.body),
    tags: jsonList<string>(row.tags),
    source: jsonObject<KnowledgeSource>(row.source) ?? { kind: 'agent', trusted: false },
    confidence: Number(row.confidence),
    pinned: intToBool(row.pinned),
    validFrom: numberOrUndefined(row.valid_from),
    validTo: numberOrUndefined(row.valid_to),
    recordedAt: Number(row.recorded_at),
    expiredAt: numberOrUndefined(row.expired_at),
    supersedes: textOrUndefined(row.supersedes),
    createdBy: String(row.created_by),
    uses: Number(row.uses),
    lastUsedAt: numberOrUndefined(row.last_used_at),
  } satisfies EachField<Omit<KnowledgeItem, 'description'>>);
}

export function knowledgeRow(db: Database, id: string): Row | undefined {
  return db.get(`SELECT ${columns} FROM knowledge WHERE id = ?`, [id]);
}

export function rowItem(db: Database, id: string | undefined): KnowledgeItem | undefined {
  const row = id === undefined ? undefined : knowledgeRow(db, id);
  return row && itemFromRow(row);
}

export function insertKnowledgeRow(db: Database, item: KnowledgeItem): void {
  const { id, scope, scopeId, kind, title, body, tags, source, confidence, pinned, validFrom, validTo } = item;
  const values = [
    id,
    scope,
    scopeId,
    kind,
    title,
    body,
    toJson(tags),
    toJson(source),
    confidence,
    boolToInt(pinned),

    validFrom,
    validTo,
    item.recordedAt,
    item.expiredAt,
    item.supersedes,
    item.createdBy,
    item.uses,
    item.lastUsedAt,
  ];
  db.run(`INSERT INTO knowledge (${columns}) VALUES (${values.map(() => '?')})`, values.map(orNull));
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
    .all(`SELECT ${columns} FROM knowledge WHERE supersedes = ? ORDER BY recorded_at, rowid`, [id])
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
