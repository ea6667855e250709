import { RowForm } from '../../../common/records/record-of.ts';
import type { Space } from '../../../common/records/space.ts';
import { spaceColumns } from '../../../common/records/space-columns.ts';
import type { Database } from '../../storage/database.ts';
import { insertRow, updateRow } from '../../storage/write-row.ts';

const spaceForm = new RowForm(spaceColumns);

export class SpaceStore {
  constructor(private readonly db: Database) {}

  list(includeArchived = false): Space[] {
    const where = includeArchived ? '' : 'WHERE archived_at IS NULL';
    return this.db
      .all(`SELECT * FROM spaces ${where} ORDER BY sort, created_at, rowid`)
      .map((row) => spaceForm.read(row, {}));
  }

  get(id: string): Space | undefined {
    const row = this.db.get('SELECT * FROM spaces WHERE id = ?', [id]);
    return row && spaceForm.read(row, {});
  }

  upsert(space: Space): void {
    const row = spaceForm.store(space);
    if (this.get(space.id)) updateRow(this.db, 'spaces', row, ['created_at']);
    else insertRow(this.db, 'spaces', row);
  }

  /** -1 while there is no space. */
  maxSort(): number {
    return Number(this.db.get('SELECT MAX(sort) AS sort FROM spaces')?.sort ?? -1);
  }
}
