import { clamp } from '../../../../common/clamp.ts';
import { orNull, toJson } from '../../../../common/columns.ts';
import type { ReadTimes } from '../../../../common/records/conversation.ts';
import { isWords, lineForm, type Message, messageFromRow } from '../../../../common/records/message.ts';
import { ftsQuery } from '../../../../common/text/search-text.ts';
import { indexText } from '../../../../common/text/unparted-words.ts';
import { formerChatIds } from '../../../numbers/restamp/former-ids.ts';
import { isBuried } from '../../../storage/chats/conversation-store.ts';
import { callRecord, wordsLine } from '../../../storage/chats/line-conditions.ts';
import { mayHoldApp } from '../../../storage/data-file/add-indexes.ts';
import type { Database, SqlParams, SqlValue } from '../../../storage/database.ts';
import { insideQuery } from '../../../storage/words-inside.ts';
import { insertRow, type TableForm, updateRow } from '../../../storage/write-row.ts';
import { readsTime } from '../../../visibility/chat-access.ts';
import { messageIdFor } from '../lines/message-id.ts';

export interface PageOptions {
  afterSeq?: number;
  beforeSeq?: number;
  limit?: number;
}

export interface SearchOptions {
  conversationId?: string;
  /** Only chats this member is in. */
  memberId?: string;
  limit?: number;
  /** How many of the hits were read before. */
  skip?: number;
}

const isInTimes = 'EXISTS (SELECT 1 FROM json_each(?) WHERE created_at >= value ->> 0 AND created_at < value ->> 1)';
const sweptLines = 20_000;
/** Runs of other PCs come with the records of their agents, and name their PC. */
const isOfRunHere = 'EXISTS (SELECT 1 FROM runs WHERE id = m.run_id AND device_id IS NULL)';
const lineTable: TableForm<Message> = {
  table: 'messages',
  lasting: ['conversation_id', 'author_id', 'author_kind', 'reply_to', 'run_id', 'task_id'],
  read: messageFromRow,
  store: (line) => lineForm.store(line),
};
export const maxPage = 500;
const maxHits = 200;
const nextWords = 20;
const mayHoldFiles = "(attachments <> '[]' OR instr(body, char(96, 96, 96)) OR instr(body, '~~~'))";

/** The lines of all chats, with their full-text rows kept in step. Holds no state, so anybody may make one. */
export class MessageStore {
  constructor(private readonly db: Database) {}

  get(id: string): Message | undefined {
    return this.#lines('SELECT * FROM messages WHERE id = ?', [id])[0];
  }

  editedAmong(ids: readonly string[]): Message[] {
    const sql = 'SELECT m.* FROM json_each(?) JOIN messages m ON m.id = value WHERE edited_at IS NOT NULL';
    return this.#lines(sql, [toJson(ids)]);
  }

  /** The line stored for a client id; earlier versions kept that id in a column of its own. */
  sent(chatId: string, clientId: string): Message | undefined {
    const former = formerChatIds(this.db, chatId).map((id) => messageIdFor(id, clientId));
    const sql = `SELECT * FROM messages WHERE id = ?
      UNION ALL SELECT * FROM messages WHERE conversation_id = ? AND client_id = ?
      UNION ALL SELECT * FROM messages WHERE id IN (SELECT value FROM json_each(?)) AND conversation_id = ? LIMIT 1`;
    return this.#lines(sql, [messageIdFor(chatId, clientId), chatId, clientId, toJson(former), chatId])[0];
  }

  /** What repeats words of a line: replies and the notes of its edits, and those of the replies. */
  echoesOf({ id, conversationId, seq }: Message): Message[] {
    const later = 'conversation_id = :conversationId AND seq > :seq';
    const edited = "kind = 'status' AND meta ->> '$.status.details.edited'";
    return this.#lines(
      `WITH echoes AS (SELECT * FROM messages WHERE ${later} AND (reply_to = :id OR (${edited} = :id)))
       SELECT * FROM echoes
       UNION ALL SELECT * FROM messages WHERE ${later} AND ${edited} IN (SELECT id FROM echoes)`,
      { id, conversationId, seq },
    );
  }

  /** The first answer to the ask that this line answers too: given on PCs that could not see each other, both stand. */
  answerBefore({ seq, meta }: Message, ask: Message): Message | undefined {
    return this.answerTo(ask, meta.answer?.blockKey, seq);
  }

  /** The first answer to an ask of this line. */
  answerTo(ask: Message, blockKey: string | undefined, beforeSeq = Number.MAX_SAFE_INTEGER): Message | undefined {
    const sql = `SELECT * FROM messages WHERE conversation_id = ? AND seq > ? AND seq < ? AND kind = 'answer'
      AND reply_to = ? AND meta ->> '$.answer.blockKey' = ? ORDER BY seq LIMIT 1`;
    return this.#lines(sql, [ask.conversationId, ask.seq, beforeSeq, ask.id, orNull(blockKey)])[0];
  }

  /** What a person typed to an ask of this line, with a reply mark or among their next words. */
  saidTo(ask: Message, blockKey: string): Message | undefined {
    const later = `SELECT * FROM messages WHERE conversation_id = :chat AND seq > :seq AND author_kind = 'human'
      AND kind = 'text'`;
    const next = `SELECT * FROM (${later} AND reply_to IS NULL ORDER BY seq LIMIT ${nextWords})`;
    const sql = `SELECT * FROM (${next} UNION ALL ${later} AND reply_to = :id)
      WHERE meta ->> '$.answer.blockKey' = :blockKey ORDER BY seq LIMIT 1`;
    return this.#lines(sql, { chat: ask.conversationId, seq: ask.seq, id: ask.id, blockKey })[0];
  }

  /** The line that the last answer to a to-do made in one of these chats. */
  lastAnswerOf(taskId: string, chatIds: readonly string[]): Message | undefined {
    const sql = `SELECT * FROM messages WHERE conversation_id IN (SELECT value FROM json_each(?)) AND kind = 'answer'
      AND task_id = ? ORDER BY created_at DESC LIMIT 1`;
    return this.#lines(sql, [toJson(chatIds), taskId])[0];
  }

  insert(line: Message): void {
    this.addToIndex(insertRow(this.db, 'messages', { ...lineForm.store(line), seq: line.seq }), line);
  }

  update(line: Message): void {
    this.db.tx(() => {
      updateRow(this.db, lineTable, line);
      this.index(line);
    });
  }

  moveToSeq(id: string, seq: number): void {
    this.db.run('UPDATE messages SET seq = ? WHERE id = ?', [seq, id]);
  }

  delete(id: string): void {
    this.db.tx(() => {
      this.unindex(id);
      this.db.run('DELETE FROM messages WHERE id = ?', [id]);
    });
  }

  idsIn(chatId: string): string[] {
    return this.db.all('SELECT id FROM messages WHERE conversation_id = ?', [chatId]).map(({ id }) => String(id));
  }

  index(line: Message): void {
    this.unindex(line.id);
    const row = this.db.get('SELECT rowid FROM messages WHERE id = ?', [line.id]);
    if (row) this.addToIndex(Number(row.rowid), line);
  }

  /** A line that is not in there yet. */
  addToIndex(rowid: number | bigint, line: Message): void {
    const text = messageSearchText(line);
    if (!text) return;
    const sql = 'INSERT OR REPLACE INTO messages_fts (rowid, message_id, conversation_id, text) VALUES (?, ?, ?, ?)';
    this.db.run(sql, [rowid, line.id, line.conversationId, text]);
  }

  unindex(id: string): void {
    this.db.run('DELETE FROM messages_fts WHERE rowid = (SELECT rowid FROM messages WHERE id = ?)', [id]);
  }

  unindexConversation(chatId: string): void {
    this.db.run('DELETE FROM messages_fts WHERE rowid IN (SELECT rowid FROM messages WHERE conversation_id = ?)', [
      chatId,
    ]);
  }

  /** Takes the next lines after `seq` out of the search, and gives the last one's seq; nothing after the chat's end. */
  unindexAfter(chatId: string, seq: number, count: number): number | undefined {
    const sql = 'SELECT rowid, seq FROM messages WHERE conversation_id = ? AND seq > ? ORDER BY seq LIMIT +?';
    const rows = this.db.all<{ rowid: number; seq: number }>(sql, [chatId, seq, count]);
    const ids = toJson(rows.map(({ rowid }) => rowid));
    this.db.run('DELETE FROM messages_fts WHERE rowid IN (SELECT value FROM json_each(?))', [ids]);
    return rows.at(-1)?.seq;
  }

  /** In ascending order: the first lines above `afterSeq`, else the last ones below `beforeSeq`. `times` are its reader's. */
  page(chatId: string, times: ReadTimes, { afterSeq, beforeSeq, limit = 50 }: PageOptions = {}): Message[] {
    const size = clamp(Math.floor(limit) || 1, 1, maxPage);
    // What was said while they were away fills no page, or its reader would take the next for the first. Before they first
    // joined there is no next one, so a page back looks no further.
    const skipsOver = times !== 'all' && (afterSeq !== undefined || times.length > 1);
    const [inTime, ...within] = skipsOver ? [`AND ${isInTimes}`, toJson(times)] : [''];
    if (afterSeq !== undefined) {
      const sql = `SELECT * FROM messages WHERE conversation_id = ? AND seq > ? ${inTime} ORDER BY seq LIMIT +?`;
      return this.#lines(sql, [chatId, afterSeq, ...within, size]);
    }
    const sql = `SELECT * FROM messages WHERE conversation_id = ? AND seq < ? ${inTime} ORDER BY seq DESC LIMIT +?`;
    const lines = this.#lines(sql, [chatId, beforeSeq ?? Number.MAX_SAFE_INTEGER, ...within, size]).reverse();
    return lines.filter(({ createdAt }) => readsTime({ times }, createdAt));
  }

  /** The newest text line that is neither silent nor still being written, among the chat's last 50 lines. */
  lastVisibleLine(chatId: string): Message | undefined {
    const sql = `SELECT * FROM (SELECT * FROM messages WHERE conversation_id = ? ORDER BY seq DESC LIMIT 50)
      WHERE kind = 'text' AND silent = 0 AND state <> 'streaming' ORDER BY seq DESC LIMIT 1`;
    return this.#lines(sql, [chatId])[0];
  }

  /** Whether somebody was added to the chat by hand since then. */
  tellsOfJoining(chatId: string, memberId: string, since: number): boolean {
    const sql = `SELECT 1 FROM messages WHERE conversation_id = ? AND created_at >= ? AND kind = 'status'
      AND meta ->> '$.status.type' = 'member_added' AND meta ->> '$.status.details.memberId' = ? LIMIT 1`;
    return this.db.get(sql, [chatId, since, memberId]) !== undefined;
  }

  /** The status line that tells of a planned message. */
  planRow(chatId: string, scheduleId: string): Message | undefined {
    const sql = `SELECT * FROM messages WHERE conversation_id = ? AND kind = 'status'
      AND meta ->> '$.status.type' = 'schedule_created' AND meta ->> '$.status.details.scheduleId' = ? LIMIT 1`;
    return this.#lines(sql, [chatId, scheduleId])[0];
  }

  /** The status line that holds a call's record. */
  callRow(chatId: string, callId: string): Message | undefined {
    const sql = `SELECT * FROM messages WHERE conversation_id = ? AND kind = 'status' AND meta ->> '$.call.id' = ?
      ORDER BY seq LIMIT 1`;
    return this.#lines(sql, [chatId, callId])[0];
  }

  /** The records of the calls in which a line was said. */
  callRowsQuoting(chatId: string, messageId: string): Message[] {
    const sql = `SELECT * FROM messages m WHERE conversation_id = ? AND kind = 'status' AND instr(meta, ?) AND ${callRecord}`;
    return this.#lines(sql, [chatId, toJson(messageId)]);
  }

  /** The records of the last calls, the newest first. */
  recentCallRows(limit: number, skip = 0): Message[] {
    const sql = `SELECT * FROM messages m WHERE kind = 'status' AND ${callRecord}
      ORDER BY created_at DESC, rowid DESC LIMIT +? OFFSET +?`;
    return this.#lines(sql, [limit, skip]);
  }

  /** Of the company's newest lines, the records of calls that began since then and have not ended. */
  openCallRows(since: number): Message[] {
    const sql = `SELECT * FROM messages m WHERE rowid > (SELECT max(rowid) FROM messages) - ${sweptLines}
      AND created_at >= ? AND ${callRecord} AND meta ->> '$.call.endedAt' IS NULL`;
    return this.#lines(sql, [since]);
  }

  hasPersonTextBefore(chatId: string, seq: number): boolean {
    const sql = `SELECT 1 FROM messages WHERE conversation_id = ? AND seq < ? AND author_kind = 'human' AND kind = 'text'`;
    return this.db.get(sql, [chatId, seq]) !== undefined;
  }

  /** The owner or colleague who last wrote before this line. */
  lastHumanAuthor(chatId: string, beforeSeq: number): string | undefined {
    const sql = `SELECT author_id FROM messages m WHERE conversation_id = ? AND seq < ? AND author_kind = 'human'
      AND ${wordsLine} ORDER BY seq DESC LIMIT 1`;
    return this.db.get<{ author_id: string }>(sql, [chatId, beforeSeq])?.author_id;
  }

  /** When this person last wrote something before this line that asks nothing; 0 for never. */
  lastStatementAt(chatId: string, beforeSeq: number, personId: string): number {
    const sql = `SELECT created_at AS at FROM messages WHERE conversation_id = ? AND seq < ? AND author_id = ?
      AND kind = 'text' AND body NOT GLOB '*[?？؟]*' ORDER BY seq DESC LIMIT 1`;
    return this.db.get<{ at: number }>(sql, [chatId, beforeSeq, personId])?.at ?? 0;
  }

  lastAgentText(chatId: string): string | undefined {
    const sql = `SELECT body FROM messages WHERE conversation_id = ? AND author_kind = 'agent' AND kind = 'text'
      AND state = 'final' AND body <> '' ORDER BY seq DESC LIMIT 1`;
    return this.db.get<{ body: string }>(sql, [chatId])?.body;
  }

  /** Whether some line's text is what was heard in this recording. */
  hasDictationOf(fileId: string): boolean {
    const sql = `SELECT 1 FROM messages INDEXED BY messages_files WHERE attachments <> '[]' AND instr(attachments, :fileId)
      AND meta ->> '$.dictation.fileId' = :fileId AND meta ->> '$.dictation.failed' IS NULL`;
    return this.db.get(sql, { fileId }) !== undefined;
  }

  /** People's lines without text that may hold a recording, and have neither been heard nor given up. */
  unheardVoiceNotes(): Message[] {
    return this.#lines(`SELECT * FROM messages INDEXED BY messages_files WHERE attachments <> '[]'
      AND (instr(attachments, '"audio/') OR instr(attachments, '"video/'))
      AND author_kind = 'human' AND trim(body, char(32, 9, 10, 13)) = '' AND meta ->> '$.dictation' IS NULL`);
  }

  postedAfter(chatId: string, messageId: string, seq: number): boolean {
    const sql = 'SELECT 1 FROM messages WHERE conversation_id = ? AND seq > ? AND id <> ?';
    return this.db.get(sql, [chatId, seq, messageId]) !== undefined;
  }

  /** Without those that are being written on another PC. */
  streaming(): Message[] {
    return this.#lines(`SELECT * FROM messages m WHERE state = 'streaming' AND (run_id IS NULL OR ${isOfRunHere})`);
  }

  /** What is being written on other PCs, by an agent or by all. */
  streamingElsewhere(agentId?: string): Message[] {
    const sql = `SELECT * FROM messages m WHERE state = 'streaming' AND author_id = COALESCE(?, author_id)
      AND NOT ${isOfRunHere}`;
    return this.#lines(sql, [orNull(agentId)]);
  }

  /**
   * Empty bubbles of failed or stopped turns that the same agent has answered since, among the company's newest lines:
   * every start looks, and reading all lines would take an old company longer each year.
   */
  emptyAnswered(): Message[] {
    return this.#lines(`SELECT * FROM messages m
      WHERE rowid > (SELECT max(rowid) FROM messages) - ${sweptLines}
        AND (state = 'failed' OR (state = 'stopped' AND silent = 0)) AND author_kind = 'agent' AND kind = 'text'
        AND trim(body, char(32, 9, 10, 13)) = '' AND attachments IN ('[]', 'null')
        AND ${isOfRunHere}
        AND EXISTS (SELECT 1 FROM messages WHERE conversation_id = m.conversation_id AND seq > m.seq
          AND author_id = m.author_id AND kind = 'text' AND state = 'final')
      ORDER BY +conversation_id, seq`);
  }

  /** The lines stored last, in all chats. */
  newest(limit: number): Message[] {
    return this.#lines('SELECT * FROM messages ORDER BY rowid DESC LIMIT +?', [limit]);
  }

  /** Lines that may hold stored files: as attachments, or named in a fenced block. `times` are their reader's. */
  withFiles(chatId: string, times: ReadTimes): Message[] {
    const lines = this.#lines(`SELECT * FROM messages WHERE conversation_id = ? AND ${mayHoldFiles}`, [chatId]);
    return lines.filter(({ createdAt }) => readsTime({ times }, createdAt));
  }

  /** Gives their ids. */
  deleteWithFiles(chatId: string): string[] {
    return this.#deleteThose(`conversation_id = ? AND ${mayHoldFiles}`, [chatId]);
  }

  /** Gives the ids of the next lines of a chat, which are gone. */
  deleteSome(chatId: string, count: number): string[] {
    return this.#deleteThose('conversation_id = ? LIMIT +?', [chatId, count]);
  }

  /** The newest lines of agents that may hold a mini-app. */
  withApps(limit: number): Message[] {
    return this.#lines(
      `SELECT * FROM messages WHERE ${mayHoldApp} AND author_kind = 'agent' AND state = 'final'
         AND conversation_id NOT IN (SELECT id FROM conversations WHERE ${isBuried})
       ORDER BY created_at DESC LIMIT ?`,
      [limit],
    );
  }

  /** The best matches first, the newest among equals; then those that hold a word inside a longer one. */
  search(query: string, options: SearchOptions = {}): Message[] {
    const { skip = 0 } = options;
    const limit = clamp(Math.floor(options.limit ?? 20) || 1, 1, maxHits);
    const end = skip + limit;
    const found = this.#matching(ftsQuery(query), options, end);
    const inside = found.length < end ? insideQuery(this.db, 'messages_fts', query) : undefined;
    const hits = [...new Set([...found, ...this.#matching(inside, options, end)])].slice(skip, end);
    // Only row ids pass through the sorter; whole lines are read for those that are wanted.
    return this.#lines(
      'SELECT messages.* FROM json_each(?) hit CROSS JOIN messages ON messages.rowid = hit.value ORDER BY hit.key',
      [toJson(hits)],
    );
  }

  #matching(match: string | undefined, { conversationId, memberId }: SearchOptions, limit: number): number[] {
    if (!match) return [];
    const rows = this.db.all(
      `SELECT m.rowid AS hit FROM messages_fts CROSS JOIN messages m ON m.rowid = messages_fts.rowid
       WHERE messages_fts MATCH :match AND (:chat IS NULL OR m.conversation_id = :chat)
         AND (:member IS NULL OR m.conversation_id IN (
           SELECT conversation_id FROM members WHERE member_id = :member AND left_at IS NULL))
         AND m.conversation_id NOT IN (SELECT id FROM conversations WHERE ${isBuried})
       ORDER BY bm25(messages_fts), m.created_at DESC, hit DESC LIMIT +:limit`,
      { match, chat: orNull(conversationId), member: orNull(memberId), limit },
    );
    return rows.map(({ hit }) => Number(hit));
  }

  #deleteThose(condition: string, params: SqlValue[]): string[] {
    const rows = this.db.all(`SELECT rowid, id FROM messages WHERE ${condition}`, params);
    const rowids = toJson(rows.map(({ rowid }) => rowid));
    for (const table of ['messages_fts', 'messages'])
      this.db.run(`DELETE FROM ${table} WHERE rowid IN (SELECT value FROM json_each(?))`, [rowids]);
    return rows.map(({ id }) => String(id));
  }

  #lines(sql: string, params?: SqlParams): Message[] {
    return this.db.all(sql, params).map(messageFromRow);
  }
}

function messageSearchText(line: Message): string {
  const { state, body, attachments } = line;
  if (!isWords(line) || state === 'streaming') return '';
  return indexText([body, ...attachments.map(({ name }) => name)].join(' '));
}
