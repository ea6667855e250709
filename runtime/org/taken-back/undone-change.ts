import { isRequest } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import type { TaskChange } from '../../../common/records/task-ledger.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { seeToReached, seeToReachedHere } from './what-goes-back.ts';

/** A change of a task was undone here. `before`: as the task stood until then. */
export function followUndo(services: Services, before: Task, after: Task, change: TaskChange, by: string): void {
  follow(services, seeToReached, { before, after, change, by });
}

/** The same for what was undone on another PC. */
export function followUndoElsewhere(services: Services, before: Task, after: Task): void {
  for (const change of after.ledger.changes ?? []) {
    const known = before.ledger.changes?.find(({ id }) => id === change.id);
    if (change.undoneBy !== undefined && known?.undone === undefined)
      follow(services, seeToReachedHere, { before, after, change, by: change.undoneBy });
  }
}

function follow(
  services: Services,
  see: typeof seeToReached,
  { before, after, change, by }: { before: Task; after: Task; change: TaskChange; by: string },
): void {
  if (change.kind !== 'finish') return;
  if (isRequest(before)) {
    see(services, 'permission', { todoId: before.id });
    return;
  }
  if (isClosedStatus(before.status) && !isClosedStatus(after.status))
    see(services, 'finish', { task: after, before, endedBy: change.by, by });
  // A to-do that repeats stays open when it is answered.
  const isAnswer = before.result?.answer !== undefined || !isClosedStatus(before.status);
  if (before.assigneeKind === 'human' && before.widget && isAnswer) see(services, 'answer', { before, by });
}
