import { orNull } from '../../../common/columns.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { type Space, spaceFromRow } from '../../../common/records/space.ts';
import type { Database } from '../../storage/database.ts';

export class SpaceStore {
  constructor(private readonly db: Database) {}

  list(includeArchived = false): Space[] {
    const where = includeArchived ? '' : 'WHERE archived_at IS NULL';
    return this.db.all(`SELECT * FROM spaces ${where} ORDER BY sort, created_at, rowid`).map(spaceFromRow);
  }

  get(id: string): Space | undefined {
    const row = this.db.get('SELECT * FROM spaces WHERE id = ?', [id]);
    return row && spaceFromRow(row);
  }

  upsert({ id, name, kind, color, sort, createdAt, archivedAt, ...others }: Space): void {
    others satisfies NothingElse;
    this.db.run(
      `INSERT INTO spaces (id, name, kind, color, sort, created_at, archived_at) VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET name = excluded.name, kind = excluded.kind, color = excluded.color,
         sort = excluded.sort, archived_at = excluded.archived_at`,
      [id, name, kind, orNull(color), sort, createdAt, orNull(archivedAt)],
    );
  }

  /** -1 while there is no space. */
  maxSort(): number {
    return Number(this.db.get('SELECT MAX(sort) AS sort FROM spaces')?.sort ?? -1);
  }
}
