import { blockFileIds } from '../../../common/blocks/block-file-ids.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { isFileId } from '../../../common/ids.ts';
import type { FileUses, UsingLine } from '../../../common/records/file-uses.ts';
import { kindOf, type Message } from '../../../common/records/message.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Database } from '../../storage/database.ts';
import type { FileUse, TextFolders } from './use-kinds.ts';
import { otherUses, useKinds } from './use-kinds.ts';

/** The first use found. A line that only mentions the id counts. */
export function whereUsed(db: Database, id: string, folders: TextFolders, now: number): FileUse | undefined {
  const { using, mentioning } = linesWith(db, id, 1);
  const line = using[0] ?? mentioning[0];
  if (line) return { kind: 'message', conversationId: line.conversationId, shown: using.length > 0 };
  const [first] = otherUses(db, id, folders, now);
  return first;
}

export function usesOf(db: Database, id: string, folders: TextFolders, now: number, limit = 100): FileUses {
  if (!isFileId(id)) return { messages: [], other: [] };
  const { using, mentioning } = linesWith(db, id, limit);
  return dropUndefined({
    messages: using.slice(0, limit),
    // What another PC's library has comes here again for that one alone.
    other: [...otherUses(db, id, folders, now)].flatMap(({ kind }) => (kind === 'library' ? [] : kind)),
    moreMessages: using.length > limit || undefined,
    mentions: mentioning.length || undefined,
    busy: busyWithFile(db, id) || undefined,
  });
}

/** "2 messages and a task or to-do" */
export function usesInWords({ messages: { length }, other, moreMessages }: FileUses): string {
  const lines = moreMessages ? `more than ${length} messages` : length === 1 ? 'a message' : `${length} messages`;
  const others = other.map((kind) => useKinds.find((known) => known.kind === kind)?.words ?? kind);
  const parts = length > 0 ? [lines, ...others] : others;
  return listText(parts);
}

export function busyWithFile(db: Database, id: string): boolean {
  const sql = `SELECT 1 FROM runs r CROSS JOIN run_items i ON i.run_id = r.id
      WHERE r.status IN ('queued', 'running') AND instr(i.data, :id)
    UNION ALL SELECT 1 FROM wakes WHERE instr(note, :id) LIMIT 1`;
  return db.get(sql, { id }) !== undefined;
}

/** The lines that have the file attached, or show it in a block. */
export function linesShowing(db: Database, id: string, limit: number): UsingLine[] {
  return isFileId(id) ? linesWith(db, id, limit).using.slice(0, limit) : [];
}

/** Finds one line more than `limit`, where there is one. */
function linesWith(db: Database, id: string, limit: number): { using: UsingLine[]; mentioning: UsingLine[] } {
  const using = db.all<UsingLine>(
    `SELECT id, conversation_id AS conversationId FROM messages INDEXED BY messages_files
     WHERE attachments <> '[]' AND instr(attachments, ?) LIMIT +?`,
    [id, limit + 1],
  );
  const mentioning: UsingLine[] = [];
  if (using.length > limit) return { using, mentioning };
  const naming = db.all<UsingLine & Pick<Message, 'kind' | 'body'>>(
    `SELECT m.id, m.conversation_id AS conversationId, m.kind, m.body
     FROM messages_fts CROSS JOIN messages m ON m.rowid = messages_fts.rowid WHERE messages_fts MATCH ? LIMIT +?`,
    [`"${id}"`, limit + 1],
  );
  for (const { kind, body, ...line } of naming) {
    if (using.some((found) => found.id === line.id)) continue;
    (kindOf({ kind }).hasBlocks && blockFileIds(body).includes(id) ? using : mentioning).push(line);
  }
  return { using, mentioning };
}
