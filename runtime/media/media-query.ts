import { blockFileIds } from '../../common/blocks/block-file-ids.ts';
import type { Row } from '../../common/columns.ts';
import { toJson } from '../../common/columns.ts';
import { humanId } from '../../common/ids.ts';
import type { MediaKind } from '../../common/records/media-entry.ts';
import { keywordQuery } from '../../common/text/keywords.ts';
import type { Database, SqlValue } from '../storage/database.ts';

export interface MediaViewer {
  kind: string;
  id?: string;
}

export interface MediaFilter {
  /** The first chat of a file: where else it was shown, only its lines tell (`whereShownTo`). */
  conversationId?: string;
  fileIds?: string[];
  kind?: MediaKind;
  text?: string;
  /** How many of the list were read before. */
  skip?: number;
}

/** The rows of the media library; conditions name the `media` table `m` and `files` `f`. */
export const mediaSelect = `
  SELECT m.file_id, m.conversation_id, m.kind, m.mime, f.name, m.width, m.height, m.duration_ms, m.pages,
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
  const part = [limit, filter.skip ?? 0];
  const newest = 'm.created_at DESC, m.file_id LIMIT +? OFFSET +?';

  const text = filter.text?.trim();
  if (!text) return db.all(`${mediaSelect} WHERE ${where} ORDER BY ${newest}`, [...values, ...part]);

  for (const mode of ['all', 'any'] as const) {
    const query = keywordQuery(text, mode);
    if (!query) break;
    const read = (...place: number[]) =>
      db.all(
        `${mediaSelect} JOIN media_fts ON media_fts.rowid = m.rowid AND media_fts.file_id = m.file_id
         WHERE ${where} AND media_fts MATCH ? ORDER BY bm25(media_fts, 0.0, 2.0, 1.0, 1.5), ${newest}`,
        [...values, query, ...place],
      );
    const rows = read(...part);
    // Whoever reads on behind the last of them is at the end, and gets none that fit less.
    if (rows.length > 0 || (filter.skip && read(1, 0).length > 0)) return rows;
  }
  const pattern = `%${text.replace(/[\\%_]/g, '\\$&')}%`;
  return db.all(
    `${mediaSelect} WHERE ${where} AND (f.name LIKE ? ESCAPE '\\' OR m.description LIKE ? ESCAPE '\\') ORDER BY ${newest}`,
    [...values, pattern, pattern, ...part],
  );
}

/**
 * What the lines of a member's chats call the file: those of `chatId` first, and then the newest. The store has the name that
 * the content first came with, perhaps in a chat that is closed to whoever gets it now.
 */
export function nameShownTo(db: Database, fileId: string, memberId: string, chatId = ''): string | undefined {
  return db.get<{ name: string }>(
    `SELECT a.value ->> 'name' AS name
     FROM members u JOIN messages l INDEXED BY messages_files USING (conversation_id), json_each(l.attachments) a
     WHERE u.member_id = :memberId AND u.left_at IS NULL AND l.attachments <> '[]' AND instr(l.attachments, :fileId)
       AND a.value ->> 'fileId' = :fileId
     ORDER BY l.conversation_id = :chatId DESC, l.created_at DESC, l.seq DESC LIMIT 1`,
    { fileId, memberId, chatId },
  )?.name;
}

/**
 * A chat of the agent in which a line shows the file, and the file's name there. Anybody can type an id into a block,
 * so only the blocks of the owner and of other agents count, which were checked when they were posted.
 */
export function whereShownTo(db: Database, fileId: string, agentId: string) {
  const ofAgent = 'u.member_id = :agentId AND u.left_at IS NULL';
  const attached = db.get<{ conversationId: string; name: string }>(
    `SELECT l.conversation_id AS conversationId, a.value ->> 'name' AS name
     FROM members u JOIN messages l INDEXED BY messages_files USING (conversation_id), json_each(l.attachments) a
     WHERE ${ofAgent} AND l.attachments <> '[]' AND instr(l.attachments, :fileId) AND a.value ->> 'fileId' = :fileId`,
    { fileId, agentId },
  );
  if (attached) return attached;
  const naming = db.all<{ conversationId: string; body: string }>(
    `SELECT l.conversation_id AS conversationId, l.body
     FROM messages_fts CROSS JOIN messages l ON l.rowid = messages_fts.rowid JOIN members u USING (conversation_id)
     WHERE messages_fts MATCH :word AND ${ofAgent} AND l.kind = 'text' AND l.state = 'final' AND l.author_id <> :agentId
       AND (l.author_id = :humanId OR l.author_id IN (SELECT id FROM agents)) LIMIT 100`,
    { word: `"${fileId}"`, agentId, humanId },
  );
  const line = naming.find(({ body }) => blockFileIds(body).includes(fileId));
  return line && { conversationId: line.conversationId };
}
