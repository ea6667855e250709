import { buriedSettings } from '../../../common/chats/buried.ts';
import { memberOrder } from '../../../common/chats/who-is-in.ts';
import {
  boolToInt,
  type EachField,
  jsonList,
  orNull,
  type Row,
  textOrUndefined,
  toJson,
} from '../../../common/columns.ts';
import {
  type Conversation,
  chatForm,
  conversationFromRow,
  type Member,
  memberFromRow,
} from '../../../common/records/conversation.ts';
import type { Attachment, Draft } from '../../../common/records/message.ts';
import type { Database } from '../database.ts';
import { insertRow, type TableForm, updateRow } from '../write-row.ts';
import { noticedLine, taskDoneForOwner, unreadBy } from './line-conditions.ts';

interface ChatFilter {
  includeArchived?: boolean;
  /** Task rooms too. */
  threads?: boolean;
  forMember?: string;
}

const chatTable: TableForm<Conversation> = {
  table: 'conversations',
  lasting: ['created_by', 'created_at'],
  read: conversationFromRow,
  store: (chat) => chatForm.store(chat),
};

const buried = toJson(buriedSettings);
export const isBuried = `settings = '${buried}'`;

/** Lines that came to several PCs at about the same time stand in another order on each. */
const readLinesSeen = 40;

const isOthers = 'm.conversation_id = reader.conversation_id AND m.author_id <> reader.member_id';

/** What counts as unread for the owner. */
export const othersLine = `${isOthers} AND (${noticedLine} OR ${taskDoneForOwner})`;

/** The same, and what will count once it is written. */
const stopsMark = `${isOthers} AND (m.state = 'streaming' OR ${noticedLine} OR ${taskDoneForOwner})`;

/**
 * The newest line of others that the person has read stands for the mark: their own may stand elsewhere among the lines of
 * another PC.
 */
const readLine = `coalesce(
  (SELECT id FROM messages m WHERE ${othersLine} AND seq BETWEEN reader.read_seq - ${readLinesSeen} AND reader.read_seq
   ORDER BY created_at DESC, id DESC LIMIT 1),
  (SELECT id FROM messages m WHERE ${othersLine} AND seq < reader.read_seq ORDER BY seq DESC LIMIT 1))`;

// Lists of ids travel as one JSON text: one cached statement serves any number of them.
const listed = 'IN (SELECT value FROM json_each(?))';

/** Chats with their members and drafts. Holds no state, so anybody may make one. */
export class ConversationStore {
  constructor(private readonly db: Database) {}

  get(id: string): Conversation | undefined {
    const row = this.db.get(`SELECT * FROM conversations WHERE id = ? AND settings <> '${buried}'`, [id]);
    return row && conversationFromRow(row);
  }

  /** By id. */
  getAll(ids: readonly string[]): Map<string, Conversation> {
    const sql = `SELECT * FROM conversations WHERE id ${listed} AND settings <> '${buried}'`;
    return new Map(this.db.all(sql, [toJson(ids)]).map((row) => [String(row.id), conversationFromRow(row)]));
  }

  has(id: string): boolean {
    return this.db.get(`SELECT 1 FROM conversations WHERE id = ? AND settings <> '${buried}'`, [id]) !== undefined;
  }

  insert(chat: Conversation): void {
    const lines = { last_message_at: orNull(chat.lastMessageAt), last_seq: chat.lastSeq };
    insertRow(this.db, 'conversations', { ...chatForm.store(chat), ...lines });
  }

  update(chat: Conversation): void {
    updateRow(this.db, chatTable, chat);
  }

  /** Call it inside the transaction that inserts the line. A quiet line leaves the chat's place in the list. */
  nextSeq(id: string, now: number, { quiet = false } = {}): number {
    const row = quiet
      ? this.db.get('UPDATE conversations SET last_seq = last_seq + 1 WHERE id = ? RETURNING last_seq', [id])
      : this.db.get(
          `UPDATE conversations SET last_seq = last_seq + 1, last_message_at = ?, updated_at = ?
           WHERE id = ? RETURNING last_seq`,
          [now, now, id],
        );
    if (!row) throw new Error(`conversation ${id} missing`);
    return Number(row.last_seq);
  }

  /** After lines that were stored together. */
  addedLines(
    id: string,
    { lastSeq, lastMessageAt, updatedAt }: Pick<Conversation, 'lastSeq' | 'lastMessageAt' | 'updatedAt'>,
  ): void {
    const sql = 'UPDATE conversations SET last_seq = ?, last_message_at = ?, updated_at = ? WHERE id = ?';
    this.db.run(sql, [lastSeq, orNull(lastMessageAt), updatedAt, id]);
  }

  list({ includeArchived, threads, forMember }: ChatFilter = {}): Conversation[] {
    return this.db
      .all(
        `SELECT * FROM conversations c
         WHERE settings <> '${buried}' AND (:archived OR archived_at IS NULL)
           AND (:threads OR NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.id))
           AND (:member IS NULL OR EXISTS (
             SELECT 1 FROM members WHERE conversation_id = c.id AND member_id = :member AND left_at IS NULL))
         ORDER BY pinned DESC, COALESCE(last_message_at, created_at) DESC, rowid DESC`,
        { archived: boolToInt(includeArchived), threads: boolToInt(threads), member: orNull(forMember) },
      )
      .map(conversationFromRow);
  }

  /** Everybody who is now in a chat with this member, themselves included. */
  chatMateIds(memberId: string): string[] {
    const sql = `SELECT DISTINCT other.member_id FROM members own JOIN members other USING (conversation_id)
      WHERE own.member_id = ? AND own.left_at IS NULL AND other.left_at IS NULL`;
    return this.db.all(sql, [memberId]).map((row) => String(row.member_id));
  }

  /** Oldest first. */
  subChatIds(id: string): string[] {
    const sql = `SELECT id FROM conversations WHERE settings ->> '$.parentId' = ? ORDER BY created_at, rowid`;
    return this.db.all(sql, [id]).map((row) => String(row.id));
  }

  delete(id: string): void {
    this.db.run('DELETE FROM conversations WHERE id = ?', [id]);
  }

  /** Leaves nothing but the lines, for which `delete` must follow. */
  bury(id: string): void {
    for (const table of ['members', 'drafts', 'chat_notes', 'bridges'])
      this.db.run(`DELETE FROM ${table} WHERE conversation_id = ?`, [id]);
    this.db.run(
      `UPDATE conversations SET title = '', space_id = NULL, pinned = 0, archived_at = created_at, settings = '${buried}'
       WHERE id = ?`,
      [id],
    );
  }

  /** Read for every line, so they are sorted here: SQLite's sorter costs more. */
  members(id: string, includeLeft = false): Member[] {
    const sql = `SELECT * FROM members WHERE conversation_id = ? AND (? OR left_at IS NULL)`;
    return this.db
      .all(sql, [id, boolToInt(includeLeft)])
      .map(memberFromRow)
      .sort(memberOrder);
  }

  membersOf(ids: readonly string[]): Map<string, Member[]> {
    const sql = `SELECT * FROM members WHERE conversation_id ${listed} AND left_at IS NULL`;
    const byChat = new Map(ids.map((id): [string, Member[]] => [id, []]));
    for (const member of this.db
      .all(sql, [toJson(ids)])
      .map(memberFromRow)
      .sort(memberOrder)) {
      byChat.get(member.conversationId)?.push(member);
    }
    return byChat;
  }

  /** Also one who left. */
  member(id: string, memberId: string): Member | undefined {
    const row = this.db.get('SELECT * FROM members WHERE conversation_id = ? AND member_id = ?', [id, memberId]);
    return row && memberFromRow(row);
  }

  /**
   * Linked PCs take the later of two joinings and leavings, so each is dated after the last, whatever the clock says. Whoever
   * comes back reads again what was said while they were there.
   */
  upsertMember({ conversationId, memberId, kind, role, readSeq, joinedAt }: Member): void {
    this.db.run(
      `INSERT INTO members (conversation_id, member_id, kind, role, read_seq, joined_at) VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET kind = excluded.kind, role = excluded.role,
         moves = iif(left_at IS NULL, moves, json_insert(coalesce(moves, '[]'), '$[#]', joined_at, '$[#]', -left_at)),
         joined_at = max(excluded.joined_at, joined_at, coalesce(left_at, 0) + 1),
         read_seq = max(read_seq, excluded.read_seq), left_at = NULL`,
      [conversationId, memberId, kind, role, readSeq, joinedAt],
    );
  }

  setRole(id: string, memberId: string, role: Member['role']): void {
    this.db.run('UPDATE members SET role = ? WHERE conversation_id = ? AND member_id = ?', [role, id, memberId]);
  }

  leave(id: string, memberId: string, now: number): boolean {
    const sql = `UPDATE members SET left_at = max(?, joined_at + 1)
      WHERE conversation_id = ? AND member_id = ? AND left_at IS NULL`;
    return this.db.run(sql, [now, id, memberId]).changes > 0;
  }

  /** Of everybody who is or was in the chat. */
  readMarks(id: string): Map<string, number> {
    const sql = 'SELECT member_id, read_seq FROM members WHERE conversation_id = ?';
    return new Map(this.db.all(sql, [id]).map((row) => [String(row.member_id), Number(row.read_seq)]));
  }

  advanceRead(id: string, memberId: string, seq: number): boolean {
    const sql = `UPDATE members SET read_seq = ? WHERE conversation_id = ? AND member_id = ? AND read_seq < ?
      RETURNING read_ahead`;
    const moved = this.db.get(sql, [seq, id, memberId, seq]);
    if (moved?.read_ahead) this.passRead(id, memberId);
    return moved !== undefined;
  }

  /** Of lines that the person has read elsewhere, others may stand before them here that they have not. */
  readAlso(id: string, memberId: string, lineIds: readonly string[]): void {
    const sql = `SELECT m.id, m.seq, NOT ${unreadBy('reader')} AS isRead FROM members reader JOIN messages m ON ${stopsMark}
      WHERE reader.conversation_id = ? AND reader.member_id = ? AND m.seq > reader.read_seq ORDER BY m.seq`;
    const read = new Set(lineIds);
    const ahead: [first: number, last: number][] = [];
    let isAfterRead = false;
    for (const line of this.db.all<{ id: string; seq: number; isRead: 0 | 1 }>(sql, [id, memberId])) {
      const isRead = line.isRead === 1 || read.has(line.id);
      const last = ahead.at(-1);
      if (isRead && isAfterRead && last) last[1] = line.seq;
      else if (isRead) ahead.push([line.seq, line.seq]);
      isAfterRead = isRead;
    }
    const keep = 'UPDATE members SET read_ahead = ? WHERE conversation_id = ? AND member_id = ?';
    this.db.run(keep, [ahead.length > 0 ? toJson(ahead) : null, id, memberId]);
    this.passRead(id, memberId);
  }

  /** Moves a person's mark up to the first line that they have still to read. */
  passRead(id: string, memberId: string): void {
    this.db.run(
      `UPDATE members AS reader SET read_seq = max(read_seq, coalesce(
         (SELECT m.seq - 1 FROM messages m WHERE ${stopsMark} AND ${unreadBy('reader')} ORDER BY m.seq LIMIT 1),
         (SELECT last_seq FROM conversations WHERE id = reader.conversation_id)))
       WHERE conversation_id = ? AND member_id = ?`,
      [id, memberId],
    );
    this.db.run(
      `UPDATE members SET read_ahead = (SELECT nullif(json_group_array(json(value)), '[]') FROM json_each(read_ahead)
         WHERE value ->> 1 > read_seq)
       WHERE conversation_id = ? AND member_id = ? AND read_ahead IS NOT NULL`,
      [id, memberId],
    );
  }

  takeReadBack(id: string, memberId: string, seq: number): void {
    const sql = 'UPDATE members SET read_seq = min(read_seq, ?) WHERE conversation_id = ? AND member_id = ?';
    this.db.run(sql, [seq, id, memberId]);
  }

  /** Moves an author's read mark over its own message, unless unread messages stand before that. */
  advanceReadIfCaughtUp(id: string, memberId: string, seq: number): void {
    const sql = 'UPDATE members SET read_seq = ? WHERE conversation_id = ? AND member_id = ? AND read_seq = ?';
    this.db.run(sql, [seq, id, memberId, seq - 1]);
  }

  /** The member rows as linked PCs exchange them. */
  syncMembers(id: string): Record<string, unknown>[] {
    const rows = this.db.all(
      `SELECT member_id, kind, role, joined_at, left_at, moves, IIF(kind = 'human', ${readLine}, NULL) AS read_id
       FROM members reader WHERE conversation_id = ? ORDER BY member_id`,
      [id],
    );
    return rows.map(({ read_id, ...member }) => (read_id === null ? member : { ...member, read_id }));
  }

  draft(id: string): Draft | undefined {
    const row = this.db.get('SELECT * FROM drafts WHERE conversation_id = ?', [id]);
    return row && draftFromRow(row);
  }

  /** Of the chats that are not archived, newest first. */
  openDrafts(limit: number): (Draft & { chatId: string })[] {
    const sql = `SELECT d.* FROM drafts d JOIN conversations c ON c.id = d.conversation_id
      WHERE c.archived_at IS NULL ORDER BY d.updated_at DESC LIMIT +?`;
    return this.db.all(sql, [limit]).map((row) => ({ ...draftFromRow(row), chatId: String(row.conversation_id) }));
  }

  saveDraft(id: string, { id: draftId, text, attachments, secretIds }: Draft, now: number): void {
    if (!text.trim() && attachments.length === 0 && secretIds.length === 0) {
      this.db.run('DELETE FROM drafts WHERE conversation_id = ?', [id]);
      return;
    }
    this.db.run(
      `INSERT OR REPLACE INTO drafts (conversation_id, text, attachments, updated_at, secret_ids, draft_id)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [id, text, toJson(attachments), now, toJson(secretIds), orNull(draftId)],
    );
  }
}

function draftFromRow(row: Row): Draft {
  return {
    id: textOrUndefined(row.draft_id),
    text: String(row.text),
    attachments: jsonList<Attachment>(row.attachments),
    secretIds: jsonList<string>(row.secret_ids),
  } satisfies EachField<Draft>;
}
