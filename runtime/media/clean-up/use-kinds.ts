import { join } from 'node:path';
import { textOrUndefined } from '../../../common/columns.ts';
import { undoableMs } from '../../../common/tasks/changes.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { hasOutputFile, outputFileId } from '../../storage/data-file/add-indexes.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { Database } from '../../storage/database.ts';
import { wordCopies } from '../../storage/word-copies.ts';
import { libraryOfOthers } from './library-of-others.ts';
import { memoryBlobsNamespace } from './memory-blobs.ts';
import { namedInTexts, workspaceSkills } from './named-in-texts.ts';
import { reclaimNamespace } from './reclaim-queue.ts';
import { workspacePages } from './workspace-pages.ts';

export interface FileUse {
  kind: string;
  conversationId?: string;
  /** A line of that chat shows the file. */
  shown?: boolean;
}

export type TextFolders = Pick<DataPaths, 'data' | 'workspace'>;

interface UseKind {
  kind: string;
  words: string;
  /** Finds a use of `:id`, with its chat. */
  sql?: string;
  /** Files, and folders of files, whose texts may name it. */
  texts?(folders: TextFolders): string[];
}

/** What an agent has read and was told, or what is being deleted, does not keep a file that nothing else names any more. */
const copies = [reclaimNamespace, memoryBlobsNamespace, workspacePages, libraryOfOthers, ...wordCopies]
  .map((ns) => `'${ns}'`)
  .join();

const inData =
  (...entries: (keyof typeof dataEntries)[]) =>
  ({ data }: TextFolders) =>
    entries.map((entry) => join(data, dataEntries[entry]));
const holds = (...columns: string[]) => columns.map((column) => `instr(${column}, :id)`).join(' OR ');

/** Every place outside messages that can name a stored file. A new place belongs here, or its files get deleted. */
export const useKinds: UseKind[] = [
  {
    kind: 'draft',
    words: 'an unsent draft',
    sql: `SELECT conversation_id FROM drafts WHERE ${holds('attachments', 'text')}`,
  },
  {
    kind: 'task',
    words: 'a task or to-do',
    // What a change has taken out comes back with an undo.
    sql: `SELECT conversation_id FROM tasks WHERE ${holds('files', 'widget', 'result', 'notes')}
      OR instr(iif(updated_at > :now - ${undoableMs}, ledger, json_remove(ledger, '$.changes')), :id)`,
  },
  {
    kind: 'knowledge',
    words: 'a memory',
    sql: `SELECT NULL FROM knowledge WHERE ${holds('source', 'body')}
      UNION ALL SELECT NULL FROM kv WHERE ns = '${memoryBlobsNamespace}' AND ${holds('value')}`,
  },
  { kind: 'notes', words: "a chat's notes", sql: `SELECT conversation_id FROM chat_notes WHERE ${holds('text')}` },
  { kind: 'avatar', words: "an agent's avatar", sql: `SELECT NULL FROM agents WHERE ${holds('avatar')}` },
  { kind: 'person', words: "a colleague's picture", sql: `SELECT NULL FROM people WHERE ${holds('avatar')}` },
  {
    kind: 'chat',
    words: "a chat's picture",
    sql: `SELECT id AS conversation_id FROM conversations WHERE ${holds('settings')}`,
  },
  { kind: 'settings', words: 'your profile or settings', texts: inData('settings') },
  {
    kind: 'text',
    words: 'a text of an agent or of the company',
    sql: `SELECT NULL FROM agents WHERE ${holds('role', 'instructions', 'template')}
      UNION ALL SELECT NULL FROM team_patterns WHERE ${holds('body')}`,
    texts: (folders) => [
      ...inData('agents', 'prompts', 'modes', 'security', 'theme')(folders),
      ...workspaceSkills(folders.workspace),
    ],
  },
  {
    kind: 'page',
    words: 'a page of the workspace',
    sql: `SELECT NULL FROM kv WHERE ns = '${workspacePages}' AND ${holds('value')}`,
    texts: inData('pages'),
  },
  { kind: 'event', words: 'an appointment', sql: `SELECT NULL FROM calendar_events WHERE ${holds('notes')}` },
  {
    kind: 'feedback',
    words: 'a feedback report',
    sql: `SELECT NULL FROM feedback
      WHERE :id IN (screenshot_file_id, annotation_file_id) OR ${holds("context -> '$.imageFileIds'")}`,
  },
  {
    kind: 'schedule',
    words: 'a scheduled message',
    sql: `SELECT conversation_id FROM schedules
      WHERE ${holds('payload')} AND (active = 1 OR payload ->> '$.pausedBy' IS NOT NULL)`,
  },
  {
    kind: 'app',
    words: 'saved mini-app data',
    sql: `SELECT NULL FROM kv WHERE ns NOT IN (${copies}) AND ${holds('value')}`,
  },
  {
    kind: 'library',
    words: 'the library of another PC',
    sql: `SELECT NULL FROM kv WHERE ns = '${libraryOfOthers}' AND ${holds('value')}`,
  },
  {
    kind: 'output',
    words: "a tool's output that an agent can read again",
    sql: `SELECT NULL FROM run_items WHERE ${hasOutputFile} AND ${outputFileId} = :id`,
  },
  {
    kind: 'preview',
    words: "a video's preview",
    sql: 'SELECT NULL FROM media WHERE preview_file_id = :id AND file_id <> :id',
  },
];

/** One use of each kind that has one, sought only as far as they are asked for. */
export function* otherUses(db: Database, id: string, folders: TextFolders, now: number): Generator<FileUse> {
  for (const { kind, sql, texts } of useKinds) {
    const row = sql ? db.get(`${sql} LIMIT 1`, { id, now }) : undefined;
    if (row) yield { kind, conversationId: textOrUndefined(row.conversation_id) };
    else if (texts && namedInTexts(texts(folders), id)) yield { kind };
  }
}
