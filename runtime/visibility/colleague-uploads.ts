import { orNull } from '../../common/columns.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';
import type { Database } from '../storage/database.ts';

/** What a file is called for one reader, and since when they know it. */
export type FileNaming = Pick<StoredFile, 'name' | 'createdAt'>;

/** `chatId` is empty for an upload that was made for no chat. */
export function recordColleagueUpload(db: Database, personId: string, chatId: string, file: StoredFile): void {
  db.run(
    `INSERT INTO person_uploads (file_id, person_id, conversation_id, name, size, created_at) VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET name = excluded.name, created_at = excluded.created_at`,
    [file.id, personId, chatId, file.name, file.size, file.createdAt],
  );
}

/** The colleague's newest upload of the file, into the given chat or into any. */
export function colleagueUploaded(
  db: Database,
  personId: string,
  fileId: string,
  chatId?: string,
): FileNaming | undefined {
  return db.get<FileNaming>(
    `SELECT name, created_at AS createdAt FROM person_uploads
     WHERE person_id = :personId AND file_id = lower(:fileId) AND (:chat IS NULL OR conversation_id = :chat)
     ORDER BY created_at DESC LIMIT 1`,
    { personId, fileId, chat: orNull(chatId) },
  );
}
