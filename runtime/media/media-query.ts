import type { Row } from '../../common/columns.ts';
import { toJson } from '../../common/columns.ts';
import type { MediaKind } from '../../common/records/media-entry.ts';
import { keywordsOf } from '../../common/text/keywords.ts';
import type { Database, SqlValue } from '../storage/database.ts';

const maxKeywords = 12;

export interface MediaViewer {
  kind: string;
  id?: string;
}

export interface MediaFilter {
  conversationId?: string;
  fileIds?: string[];
  kind?: MediaKind;
  text?: string;
}

/** The rows of the media library; conditions name the `media` table `m` and `files` `f`. */
export const mediaSelect = `
  SELECT m.file_id, m.conversation_id, m.kind, m.mime, m.name, m.width, m.height, m.duration_ms, m.pages,
    m.description, m.tags, m.described_by, m.described_at, m.created_at, m.updated_at, f.size, m.preview_file_id
  FROM media m JOIN files f ON f.id = m.file_id`;

const seenByAgent = `(
  m.conversation_id IN (SELECT conversation_id FROM members WHERE member_id = ? AND left_at IS NULL)
  OR (coalesce(m.conversation_id, '') = '' AND m.described_by IS NOT NULL))`;

/** An agent sees the media of its chats, and described media of no chat. Everybody else sees all. */
export function mediaVisibility(caller: MediaViewer): { sql: string; params: SqlValue[] } {
  return caller.kind === 'agent' ? { sql: seenByAgent, params: [caller.id ?? null] } : { sql: '1', params: [] };
}

/** A text is sought by all its keywords, then by any of them, then as it is written. */
export function listMedia(db: Database, filter: MediaFilter, viewer: MediaViewer, limit: number): Row[] {
  const { sql, params } = mediaVisibility(viewer);
  const narrowings = Object.entries({
    'm.conversation_id = ?': filter.conversationId,
    'm.file_id IN (SELECT value FROM json_each(?))': filter.fileIds && toJson(filter.fileIds),
    'm.kind = ?': filter.kind,
  }).flatMap(([condition, value]) => (value === undefined ? [] : { condition, value }));
  const where = [sql, ...narrowings.map(({ condition }) => condition)].join(' AND ');
  const values = [...params, ...narrowings.map(({ value }) => value)];
  const newest = 'm.created_at DESC, m.file_id LIMIT +?';

  const text = filter.text?.trim();
  if (!text) return db.all(`${mediaSelect} WHERE ${where} ORDER BY ${newest}`, [...values, limit]);

  const terms = keywordsOf(text)
    .slice(0, maxKeywords)
    .map((word) => `"${word.replaceAll('"', '')}"*`);
  for (const query of terms.length > 0 ? [terms.join(' '), terms.join(' OR ')] : []) {
    const rows = db.all(
      `${mediaSelect} JOIN media_fts ON media_fts.rowid = m.rowid AND media_fts.file_id = m.file_id
       WHERE ${where} AND media_fts MATCH ? ORDER BY bm25(media_fts, 0.0, 2.0, 1.0, 1.5), ${newest}`,
      [...values, query, limit],
    );
    if (rows.length > 0) return rows;
  }
  const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`;
  return db.all(
    `${mediaSelect} WHERE ${where} AND (m.name LIKE ? ESCAPE '\\' OR m.description LIKE ? ESCAPE '\\') ORDER BY ${newest}`,
    [...values, pattern, pattern, limit],
  );
}
