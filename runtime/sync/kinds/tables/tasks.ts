import { toJson } from '../../../../common/columns.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { doneWithinMs } from '../../../../common/records/calendar-entry.ts';
import { type Task, taskFromRow } from '../../../../common/records/task.ts';
import { isClosedStatus, isPaused } from '../../../../common/tasks/task-state.ts';
import { seeToOwn } from '../../../org/taken-away/what-follows.ts';
import { followUndoElsewhere } from '../../../org/taken-back/undone-change.ts';
import { seeToReachedHere } from '../../../org/taken-back/what-goes-back.ts';
import type { Services } from '../../../services.ts';
import { followRewordingElsewhere } from '../../../tasks/asks/said-answer.ts';
import { quickTaskPrefix } from '../../../tasks/quick-add/quick-task.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { workReasons } from '../../../tasks/wakes/wake.ts';
import { afterWrite } from '../../../tasks/work/after-write.ts';
import { tellWorkers } from '../../../tasks/work/announcements/tell-workers.ts';
import { lastWorkerOf, leaveWork, takeUpComments } from '../../../tasks/work/giving/leave-work.ts';
import { hasToWaitAgain } from '../../../tasks/work/structure/release-dependents.ts';
import { stopTaskTurns, stopWaitingTurns } from '../../../tasks/work/taken/stop-task-turns.ts';
import { howTaskLeft } from '../../../tasks/work/taken/task-left.ts';
import { mayNameFile } from './may-name-file.ts';
import type { TableRules } from './table-kind.ts';

export function taskRules(services: Services): TableRules {
  const { db, clock } = services;
  const repo = new TasksRepo(db);
  /** Whatever is still to do is told of one by one, and so is what stands in a calendar or names a file. */
  const isHistory = (state: JsonObject) => {
    const { status, completedAt } = taskFromRow(state);
    const isOver = isClosedStatus(status) && (completedAt ?? clock.now()) < clock.now() - doneWithinMs;
    return isOver && !mayNameFile(toJson(state)) && !services.bus.isFollowed('tasks');
  };
  /** Once what came with it is here, too: they may have got another part of the quest. */
  const leaveRoom = (before: Task, after?: Task) => {
    if (before.assigneeId !== after?.assigneeId || before.parentId !== after?.parentId)
      db.afterCommit(() => seeToReachedHere(services, 'work', { before }));
  };
  /** Each PC counts by itself. */
  const own = (state: JsonObject) => ({ rev: 0, client_id: hasSharedClientId(state) ? state.client_id : null });
  return {
    history: isHistory,
    writeNew: (records, insert) =>
      records.every(({ key, state }) => {
        const rowid = insert(key, { ...state, ...own(state) }, {});
        if (rowid === undefined) return false;
        db.beforeCommit(() => repo.addToIndex(rowid, taskFromRow({ ...state, id: key })));
        return true;
      }),
    view: (row) => (hasSharedClientId(row) ? row : { ...row, client_id: null }),
    write: ({ id, state, existed, store }) => {
      const { client_id: _, rev: __, ...shared } = state;
      const stored = existed ? repo.get(id) : undefined;
      // Whoever read the task before has an old copy now.
      if (stored) store({ ...shared, rev: stored.rev + 1 });
      else store({ ...shared, ...own(state) });
      db.beforeCommit(() => repo.index(taskFromRow({ ...state, id })));
      const after = repo.get(id);
      if (!stored || !after) return;
      leaveRoom(stored, after);
      afterWrite(
        services,
        after,
        () => endTaskWork(services, stored, after),
        () => followUndoElsewhere(services, stored, after),
        () => followRewordingElsewhere(services, stored, after),
        // Whoever changed its words there could not tell the turns here.
        () => tellWorkers(services, stored, after, after.ledger.changes?.at(-1)?.by ?? humanId),
      );
    },
    drop: (id) => {
      const task = repo.get(id);
      repo.delete(id);
      // Who removed it doesn't travel. To go on would cost, and bring nobody anything.
      if (task) seeToOwn(services, 'task', { task, by: humanId });
      if (task?.parentId) leaveRoom(task);
      db.afterCommit(() =>
        services.bus.emit('task.removed', task?.conversationId ? { id, conversationId: task.conversationId } : { id }),
      );
    },
  };
}

/** No PC asks twice for an approval, or makes a typed task again that was sent to another one first. */
function hasSharedClientId({ client_id, created_by }: JsonObject): boolean {
  if (typeof client_id !== 'string') return false;
  return client_id.startsWith(quickTaskPrefix) || (client_id.startsWith('apr:') && created_by === systemId);
}

/** Whoever took the task from its agent on another PC could not stop the agent's work here. */
function endTaskWork(services: Services, before: Task, after: Task): void {
  const agentId = lastWorkerOf(before);
  if (hasToWaitAgain(before, after)) stopWaitingTurns(services, after, humanId);
  if (!agentId || (before.status === after.status && before.assigneeId === after.assigneeId)) return;
  if (!isPaused(after) && !isClosedStatus(after.status)) takeUpComments(services, before);
  if (isPaused(after) || before.assigneeKind === 'team') leaveWork(services, agentId, after);
  if (before.assigneeKind === 'team') return;
  const left = howTaskLeft(after, agentId);
  if (!left) return;
  if (isClosedStatus(after.status)) services.wakes.cancelTask(after.id, workReasons);
  else leaveWork(services, agentId, after);
  stopTaskTurns(services, after, left.by);
}
