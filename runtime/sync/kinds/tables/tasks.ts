import { systemId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { taskFromRow } from '../../../../common/records/task.ts';
import type { Services } from '../../../services.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { stopTaskTurns } from '../../../tasks/work/taken/stop-task-turns.ts';
import { emitArrived } from '../../arrived.ts';
import { endTaskWork } from './end-task-work.ts';
import type { TableRules } from './table-kind.ts';

export function taskRules(services: Services): TableRules {
  const { db } = services;
  const repo = new TasksRepo(db);
  return {
    view: (row) => (isApproval(row) ? row : { ...row, client_id: null }),
    write: ({ id, state, existed, store }) => {
      const { client_id, rev: _, ...shared } = state;
      const stored = existed ? repo.get(id) : undefined;
      // Each PC counts by itself: whoever read the task before has an old copy now.
      if (stored) store({ ...shared, rev: stored.rev + 1 });
      else store({ ...shared, rev: 0, client_id: isApproval(state) ? client_id : null });
      db.beforeCommit(() => repo.index(taskFromRow({ ...state, id })));
      if (stored) endTaskWork(services, stored, repo.get(id));
    },
    drop: (id) => {
      const task = repo.get(id);
      repo.delete(id);
      if (task) stopTaskTurns(services, task, systemId);
      db.afterCommit(() => {
        services.wakes.cancelTask(id);
        emitArrived(
          services,
          'task.removed',
          task?.conversationId ? { id, conversationId: task.conversationId } : { id },
        );
      });
    },
  };
}

/** Its id is the same on all PCs, so that none of them asks twice. */
function isApproval({ client_id, created_by }: JsonObject): boolean {
  return typeof client_id === 'string' && client_id.startsWith('apr:') && created_by === systemId;
}
