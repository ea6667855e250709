import type { Row } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';

const ownersTodos = "assignee_kind = 'human' AND assignee_id = 'human'";

/** The owner's to-dos name no assignee. A unit that matched its row goes on matching, so no peer sees a change. */
export function personOwnerNull(db: Database): void {
  for (const task of db.all<Row & { id: string }>(`SELECT * FROM tasks WHERE ${ownersTodos}`)) {
    const { updated_at: _updatedAt, client_id: _clientId, ...state } = task;
    db.run("UPDATE sync_units SET h = :after WHERE kind = 'tasks' AND key = :id AND h = :before", {
      id: task.id,
      before: canonicalHash(state),
      after: canonicalHash({ ...state, assignee_id: null }),
    });
  }
  db.run(`UPDATE tasks SET assignee_id = NULL WHERE ${ownersTodos}`);
}
