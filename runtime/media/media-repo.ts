import { jsonList, numberOrUndefined, textOrUndefined } from '../../common/columns.ts';
import type { Database } from '../storage/database.ts';

export interface MediaEntry {
  kind: string;
  durationMs?: number;
  description?: string;
  tags: string[];
}

/** The table `media`: what is known of an image or a recording beyond its bytes. Nothing writes it yet. */
export class MediaRepo {
  constructor(private readonly db: Database) {}

  get(fileId: string): MediaEntry | undefined {
    const row = this.db.get('SELECT kind, duration_ms, description, tags FROM media WHERE file_id = ?', [fileId]);
    return (
      row && {
        kind: String(row.kind),
        durationMs: numberOrUndefined(row.duration_ms),
        description: textOrUndefined(row.description),
        tags: jsonList<string>(row.tags),
      }
    );
  }
}
