import type { Task } from '../../../common/records/task.ts';
import { isClosedStatus, isPaused, lastMoved } from '../../../common/tasks/task-state.ts';
import { hourMs } from '../../../common/time/durations.ts';

const stuckAfterMs = 48 * hourMs;

/** For listings of work that was given away: what holds a task up, and since when. */
export function whyStuck(task: Task, now: number): { why: string; since: number } | undefined {
  const { waitingOn } = task;
  if (isClosedStatus(task.status)) return undefined;
  if (task.assigneeKind === 'team') return { why: 'No owner yet', since: task.createdAt };
  if (waitingOn && isPaused(task)) return { why: 'Paused', since: waitingOn.since };
  if (task.at !== undefined && task.at > now) return undefined;
  const since = Math.max(lastMoved(task), waitingOn?.since ?? 0);
  return now - since < stuckAfterMs ? undefined : { why: waitingOn?.why || 'Nothing moved', since };
}
