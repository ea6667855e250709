import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus, isPaused } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { workReasons } from '../../../tasks/wakes/wake.ts';
import { lastWorkerOf, leaveWork, takeUpComments } from '../../../tasks/work/giving/leave-work.ts';
import { stopTaskTurns } from '../../../tasks/work/taken/stop-task-turns.ts';
import { howTaskLeft } from '../../../tasks/work/taken/task-left.ts';

/** Whoever took the task from its agent on another PC could not stop the agent's work here. */
export function endTaskWork(services: Services, before: Task, after: Task | undefined): void {
  const agentId = lastWorkerOf(before);
  if (!agentId || !after || (before.status === after.status && before.assigneeId === after.assigneeId)) return;
  if (!isPaused(after) && !isClosedStatus(after.status)) takeUpComments(services, before);
  if (isPaused(after) || before.assigneeKind === 'team') leaveWork(services, agentId, after);
  if (before.assigneeKind === 'team') return;
  const left = howTaskLeft(after, agentId);
  if (!left) return;
  if (isClosedStatus(after.status)) services.wakes.cancelTask(after.id, workReasons);
  else leaveWork(services, agentId, after);
  stopTaskTurns(services, after, left.by);
}
