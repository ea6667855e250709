import { orNull, textOrUndefined } from '../../../common/columns.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { fileFromRow, type StoredFile } from '../../../common/records/stored-file.ts';
import type { Database } from '../../storage/database.ts';

const selected = `SELECT id, name, mime, size, created_at, substr(text_preview, 1, 400) AS text_preview, width, height, duration_ms
  FROM files`;

/** The table `files`. */
export class FileRepo {
  constructor(private readonly db: Database) {}

  get(id: string): StoredFile | undefined {
    const row = this.db.get(`${selected} WHERE id = ?`, [id]);
    return row && fileFromRow(row);
  }

  named(name: string): StoredFile[] {
    return this.db.all(`${selected} WHERE name = ? ORDER BY created_at, id`, [name]).map(fileFromRow);
  }

  /** The first row of a content stays as it is. Gives the row that stands. */
  insert(file: Omit<StoredFile, 'textPreview'>): StoredFile {
    const { id, name, mime, size, createdAt, width, height, durationMs, ...others } = file;
    others satisfies NothingElse;
    this.db.run(
      `INSERT INTO files (id, name, mime, size, created_at, width, height, duration_ms)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      [id, name, mime, size, createdAt, orNull(width), orNull(height), orNull(durationMs)],
    );
    return this.get(id) ?? file;
  }

  /** Nothing while the file is unread; the empty text when it was read and holds none. */
  cachedText(id: string): string | undefined {
    return textOrUndefined(this.db.get('SELECT text_preview FROM files WHERE id = ?', [id])?.text_preview);
  }

  setText(id: string, text: string): void {
    this.db.run('UPDATE files SET text_preview = ? WHERE id = ?', [text, id]);
  }

  remove(id: string): boolean {
    return this.db.run('DELETE FROM files WHERE id = ?', [id]).changes > 0;
  }
}
