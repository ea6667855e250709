import { orNull, textOrUndefined, toJson } from '../../common/columns.ts';
import { type MediaEntry, type MediaFacts, mediaFromRow } from '../../common/records/media-entry.ts';
import { foldForMatch } from '../../common/text/keywords.ts';
import { indexText } from '../../common/text/unparted-words.ts';
import { unturned } from '../../common/text/unturned.ts';
import type { Database, SqlParams } from '../storage/database.ts';
import { KvStore } from '../storage/kv-store.ts';
import { reclaimNamespace } from './clean-up/reclaim-queue.ts';
import {
  listMedia,
  type MediaFilter,
  type MediaViewer,
  mediaSelect,
  mediaVisibility,
  whereShownTo,
} from './media-query.ts';

type NewMedia = Pick<MediaEntry, 'fileId' | 'conversationId' | 'kind' | 'mime'> & Omit<MediaFacts, 'pages'>;

const keptNamespace = 'media.kept';
/** What was in the library like that, and was deleted. The person's other PCs have copies, which go for this alone. */
const deletedNamespace = 'media.deleted';
const chatIsGone = 'conversation_id IS NOT NULL AND conversation_id NOT IN (SELECT id FROM conversations)';

/**
 * The table `media` with its full-text index: what is known of a file beyond its bytes. Each PC has its own. The name is that in
 * `files`, which all PCs share; the lines that show the file have further ones.
 */
export class MediaRepo {
  readonly #kv: KvStore;

  constructor(private readonly db: Database) {
    this.#kv = new KvStore(db);
  }

  get(fileId: string): MediaEntry | undefined {
    const row = this.db.get(`${mediaSelect} WHERE m.file_id = ?`, [fileId]);
    return row && mediaFromRow(row);
  }

  list(filter: MediaFilter, viewer: MediaViewer, limit: number): MediaEntry[] {
    return listMedia(this.db, filter, viewer, limit).map(mediaFromRow);
  }

  visibleTo(fileId: string, agentId: string): boolean {
    const { sql, params } = mediaVisibility({ kind: 'agent', id: agentId });
    const row = this.db.get(`SELECT ${sql} AS seen FROM media m WHERE m.file_id = ?`, [...params, fileId]);
    return row !== undefined && (row.seen === 1 || this.shownTo(fileId, agentId) !== undefined);
  }

  /** A row keeps its first chat. This finds another one of the agent in which a line shows the file. */
  shownTo(fileId: string, agentId: string): { conversationId: string; name?: string } | undefined {
    return whereShownTo(this.db, fileId, agentId);
  }

  /** Says whether the row is new. */
  insert({ fileId, conversationId, kind, mime, width, height, durationMs }: NewMedia, now: number): boolean {
    return this.db.tx(() => {
      const isNew = this.#changes(
        `INSERT INTO media (file_id, conversation_id, kind, mime, name, width, height, duration_ms, created_at, updated_at)
         SELECT id, ?, ?, ?, name, ?, ?, ?, ?, ? FROM files WHERE id = ? ON CONFLICT DO NOTHING`,
        [orNull(conversationId), kind, mime, orNull(width), orNull(height), orNull(durationMs), now, now, fileId],
      );
      if (isNew) this.#index(fileId);
      return isNew;
    });
  }

  /** Two PCs may have stored one content under two names, of which one then holds on both. `media.name` is what the index has. */
  takeName(fileId: string): void {
    const sql = `UPDATE media SET name = f.name FROM files f
      WHERE f.id = media.file_id AND f.id = ? AND f.name <> media.name`;
    if (this.#changes(sql, [fileId])) this.#index(fileId);
  }

  /** Only a row without a chat takes one. */
  link(fileId: string, chatId: string, now: number): boolean {
    const sql = 'UPDATE media SET conversation_id = ?, updated_at = ? WHERE file_id = ? AND conversation_id IS NULL';
    return this.#changes(sql, [chatId, now, fileId]);
  }

  relink(fileId: string, chatId: string | undefined, now: number): boolean {
    return this.#changes(
      'UPDATE media SET conversation_id = :chat, updated_at = :now WHERE file_id = :fileId AND conversation_id IS NOT :chat',
      { chat: orNull(chatId), now, fileId },
    );
  }

  /** Writes the given facts, and says whether one of them was news. */
  setFacts(fileId: string, { kind, width, height, durationMs, pages }: MediaFacts, now: number): boolean {
    const columns = '(kind, width, height, duration_ms, pages)';
    const values = `(coalesce(:kind, kind), coalesce(:width, width), coalesce(:height, height),
      coalesce(:ms, duration_ms), coalesce(:pages, pages))`;
    const facts = { kind: orNull(kind), width: orNull(width), height: orNull(height), pages: orNull(pages) };
    return this.#changes(
      `UPDATE media SET ${columns} = ${values}, updated_at = :now WHERE file_id = :fileId AND ${columns} IS NOT ${values}`,
      { ...facts, ms: orNull(durationMs), now, fileId },
    );
  }

  describe(fileId: string, about: { description?: string; tags?: string[]; by?: string }, now: number): void {
    const { description, tags, by } = about;
    this.db.tx(() => {
      this.db.run(
        'UPDATE media SET description = ?, tags = ?, described_by = ?, described_at = ?, updated_at = ? WHERE file_id = ?',
        [orNull(description), tags?.length ? toJson(tags) : null, orNull(by), by ? now : null, now, fileId],
      );
      this.#index(fileId);
    });
  }

  setPreview(fileId: string, previewId: string, now: number): boolean {
    return this.#changes(
      `UPDATE media SET preview_file_id = :previewId, preview_state = NULL, updated_at = :now
       WHERE file_id = :fileId AND preview_file_id IS NOT :previewId`,
      { previewId, now, fileId },
    );
  }

  /** Why there is no preview yet. */
  setPreviewState(fileId: string, state: string): void {
    this.db.run('UPDATE media SET preview_state = ? WHERE file_id = ? AND preview_file_id IS NULL', [state, fileId]);
  }

  previewState(fileId: string): string | undefined {
    return textOrUndefined(this.db.get('SELECT preview_state FROM media WHERE file_id = ?', [fileId])?.preview_state);
  }

  previewOf(fileId: string): string | undefined {
    return this.get(fileId)?.previewFileId;
  }

  originalOf(previewId: string): string | undefined {
    return this.#ids('preview_file_id = ?', [previewId], 1)[0];
  }

  undecidedVideos(limit: number): string[] {
    return this.#ids("kind = 'video' AND preview_file_id IS NULL AND preview_state IS NULL", [], limit);
  }

  lackingFacts(): string[] {
    const lacking = `(kind IN ('audio', 'video') AND duration_ms IS NULL) OR (kind = 'image' AND width IS NULL)
      OR (mime LIKE 'application/pdf%' AND pages IS NULL)`;
    return this.#ids(lacking, []);
  }

  fileIdsIn(chatId: string): string[] {
    return this.#ids('conversation_id = ?', [chatId]);
  }

  /** The files whose chat is gone, without those that stay anyway. */
  orphanedLinks(limit: number): string[] {
    const isKept = `file_id IN (SELECT key FROM kv WHERE ns = '${keptNamespace}')`;
    return this.#ids(`${chatIsGone} AND NOT ${isKept}`, [], limit);
  }

  isOrphaned(fileId: string): boolean {
    return this.#ids(`file_id = ? AND ${chatIsGone}`, [fileId]).length > 0;
  }

  keep(fileId: string, now: number): void {
    this.#kv.set(keptNamespace, fileId, {}, now);
    this.#kv.delete(deletedNamespace, fileId);
  }

  isKept(fileId: string): boolean {
    return this.#kv.has(keptNamespace, fileId);
  }

  /** What was added to the library itself. */
  kept(): { fileId: string; conversationId?: string; name: string; mime: string; size: number }[] {
    const rows = this.db.all(
      `SELECT m.file_id, m.conversation_id, f.name, f.mime, f.size FROM kv
       JOIN media m ON m.file_id = kv.key JOIN files f ON f.id = kv.key WHERE kv.ns = ? ORDER BY kv.key`,
      [keptNamespace],
    );
    return rows.map((row) => ({
      fileId: String(row.file_id),
      conversationId: textOrUndefined(row.conversation_id),
      name: unturned(row.name),
      mime: String(row.mime),
      size: Number(row.size),
    }));
  }

  /** Which of these were in the library, and were deleted. */
  deletedAmong(fileIds: readonly string[]): Set<string> {
    return this.#kv.among(deletedNamespace, fileIds);
  }

  /** Once: what was added before this was noted cannot be told from other files of no chat, so all of them stay. */
  keepEarlier(now: number): void {
    this.db.tx(() => {
      if (!this.#kv.insert(keptNamespace, 'earlier', {}, now)) return;
      const sql = `INSERT OR IGNORE INTO kv (ns, key, value, updated_at)
        SELECT ?, file_id, '{}', ? FROM media WHERE conversation_id IS NULL`;
      this.db.run(sql, [keptNamespace, now]);
    });
  }

  /** For a company that has lost lines: the files that came with them stay. Those of deleted chats go as planned. */
  keepWithoutLine(now: number): void {
    const sql = `INSERT OR IGNORE INTO kv (ns, key, value, updated_at)
      SELECT ?, file_id, '{}', ? FROM media WHERE conversation_id IS NOT NULL
        AND file_id NOT IN (SELECT key FROM kv WHERE ns = ? AND NOT coalesce(value ->> '$.watched', 0))
        AND file_id NOT IN (SELECT value ->> '$.fileId' FROM messages, json_each(attachments)
          WHERE attachments <> '[]' AND value ->> '$.fileId' IS NOT NULL)`;
    this.db.run(sql, [keptNamespace, now, reclaimNamespace]);
  }

  remove(fileId: string): boolean {
    return this.db.tx(() => {
      if (this.#kv.delete(keptNamespace, fileId)) this.#kv.set(deletedNamespace, fileId, {}, 0);
      this.#unindex(fileId);
      return this.#changes('DELETE FROM media WHERE file_id = ?', [fileId]);
    });
  }

  #changes(sql: string, params: SqlParams): boolean {
    return this.db.run(sql, params).changes > 0;
  }

  #ids(condition: string, params: string[], limit = -1): string[] {
    const sql = `SELECT file_id FROM media WHERE ${condition} ORDER BY created_at LIMIT +?`;
    return this.db.all(sql, [...params, limit]).map((row) => String(row.file_id));
  }

  #index(fileId: string): void {
    const { name = '', description = '', tags = [] } = this.get(fileId) ?? {};
    this.#unindex(fileId);
    this.db.run(
      'INSERT INTO media_fts (rowid, file_id, name, description, tags) SELECT rowid, file_id, ?, ?, ? FROM media WHERE file_id = ?',
      [...[name, description, tags.join(' ')].map((text) => indexText(foldForMatch(text))), fileId],
    );
  }

  #unindex(fileId: string): void {
    this.db.run('DELETE FROM media_fts WHERE rowid = (SELECT rowid FROM media WHERE file_id = ?)', [fileId]);
  }
}
