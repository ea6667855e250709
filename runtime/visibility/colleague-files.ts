import { blockFileIds } from '../../common/blocks/block-file-ids.ts';
import { isFileId } from '../../common/ids.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';
import type { Database } from '../storage/database.ts';
import { readsAt, readsFrom } from './chat-access.ts';
import { colleagueUploaded, type FileNaming } from './colleague-uploads.ts';
import { inForm, toAll, toldTo } from './told.ts';

const maxLinesLookedAt = 20;

export interface FileSight {
  /** Whether what they uploaded counts. */
  ownUploads?: boolean;
  /** A line that is still to be checked, and so opens no file. */
  besides?: string;
}

/** A file of a line the colleague reads, a picture that the app shows them, or their own upload. */
export function colleagueMaySeeFile(
  db: Database,
  personId: string,
  givenId: string,
  { ownUploads = true, besides = '' }: FileSight = {},
): boolean {
  const fileId = givenId.toLowerCase();
  if (!isFileId(fileId)) return false;
  return [fileId, ...previewedFiles(db, fileId)].some(
    (id) =>
      firstAttachment(db, personId, id) ||
      isShownByAgent(db, personId, id, besides) ||
      isShownPicture(db, personId, id) ||
      (ownUploads && colleagueUploaded(db, personId, id)),
  );
}

/** The store keeps one name for equal bytes, and that may be what somebody else called them elsewhere. */
export function fileForColleague(db: Database, personId: string, file: StoredFile): StoredFile {
  const { name, createdAt } =
    colleagueUploaded(db, personId, file.id) ?? firstAttachment(db, personId, file.id) ?? file;
  return toldTo('colleague', file, fileTells, { name, createdAt });
}

const fileTells = {
  id: toAll,
  name: inForm,
  mime: toAll,
  size: toAll,
  createdAt: inForm,
  textPreview: toAll,
  width: toAll,
  height: toAll,
  durationMs: toAll,
} as const satisfies Record<keyof StoredFile, object>;

function firstAttachment(db: Database, personId: string, fileId: string): FileNaming | undefined {
  return db.get<FileNaming>(
    `SELECT COALESCE(NULLIF(entry.value ->> '$.name', ''), 'file') AS name, m.created_at AS createdAt
     FROM people p CROSS JOIN messages m INDEXED BY messages_files
       CROSS JOIN conversations c ON c.id = m.conversation_id CROSS JOIN json_each(m.attachments) entry
     WHERE p.id = :personId AND m.attachments <> '[]' AND instr(m.attachments, :fileId)
       AND entry.value ->> '$.fileId' = :fileId AND ${readsAt('m.created_at')}
     ORDER BY m.created_at LIMIT 1`,
    { personId, fileId },
  );
}

/**
 * In a block of a line they read. Only an agent on a PC of the company shows files so: its blocks are checked as they are
 * posted, while a colleague, or an agent on their PC, could name what they want to see.
 */
function isShownByAgent(db: Database, personId: string, fileId: string, besides: string): boolean {
  const lines = db.all<{ body: string }>(
    `SELECT m.body FROM messages_fts CROSS JOIN messages m ON m.rowid = messages_fts.rowid
       CROSS JOIN conversations c ON c.id = m.conversation_id CROSS JOIN people p
     WHERE messages_fts MATCH :words AND p.id = :personId AND m.id <> :besides AND m.author_kind = 'agent' AND m.kind = 'text'
       AND m.state = 'final' AND (m.run_id IS NOT NULL OR m.meta ->> '$.behind' IS NULL) AND m.meta ->> '$.via' IS NULL
       AND ${readsAt('m.created_at')} LIMIT ${maxLinesLookedAt}`,
    { words: `"${fileId}"`, personId, besides },
  );
  return lines.some(({ body }) => blockFileIds(body).includes(fileId));
}

/** A video's smaller copy goes with the video. */
function previewedFiles(db: Database, fileId: string): string[] {
  return db.all('SELECT file_id FROM media WHERE preview_file_id = ?', [fileId]).map((row) => String(row.file_id));
}

/** Anybody's face, or the picture of a chat the colleague reads. */
function isShownPicture(db: Database, personId: string, fileId: string): boolean {
  const sql = `SELECT 1 FROM (SELECT avatar FROM agents UNION ALL SELECT avatar FROM people)
      WHERE instr(avatar, :fileId) AND avatar ->> '$.kind' = 'image' AND avatar ->> '$.value' = :fileId
    UNION ALL SELECT 1 FROM people p, conversations c
      WHERE p.id = :personId AND c.settings ->> '$.image' = :fileId AND ${readsFrom} IS NOT NULL`;
  return db.get(sql, { personId, fileId }) !== undefined;
}
