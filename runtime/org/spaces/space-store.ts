import { RowForm } from '../../../common/records/record-of.ts';
import type { Space } from '../../../common/records/space.ts';
import { spaceColumns } from '../../../common/records/space-columns.ts';
import type { Database } from '../../storage/database.ts';
import { insertRow, type TableForm, updateRow } from '../../storage/write-row.ts';

const form = new RowForm(spaceColumns);
const spaceForm: TableForm<Space> = {
  table: 'spaces',
  lasting: ['created_at'],
  read: (row) => form.read(row, {}),
  store: (space) => form.store(space),
};

export class SpaceStore {
  constructor(private readonly db: Database) {}

  list(includeArchived = false): Space[] {
    const where = includeArchived ? '' : 'WHERE archived_at IS NULL';
    return this.db.all(`SELECT * FROM spaces ${where} ORDER BY sort, created_at, rowid`).map(spaceForm.read);
  }

  get(id: string): Space | undefined {
    const row = this.db.get('SELECT * FROM spaces WHERE id = ?', [id]);
    return row && spaceForm.read(row);
  }

  upsert(space: Space): void {
    if (this.get(space.id)) updateRow(this.db, spaceForm, space);
    else insertRow(this.db, 'spaces', spaceForm.store(space));
  }

  /** -1 while there is no space. */
  maxSort(): number {
    return Number(this.db.get('SELECT MAX(sort) AS sort FROM spaces')?.sort ?? -1);
  }
}
