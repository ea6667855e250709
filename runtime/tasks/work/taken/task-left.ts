import { dropUndefined } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskChange } from '../../../../common/records/task-ledger.ts';
import { agentOwnerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';

export interface TaskLeft {
  by: string;
  how: 'given' | 'done' | 'dropped' | 'removed';
  at: number;
  why?: string;
  /** The new owner; absent when it went to the person or to nobody yet. */
  to?: string;
}

/** How somebody else took a task from an agent; nothing while it is the agent's to work on. */
export function howTaskLeft(task: Task, agentId: string): TaskLeft | undefined {
  if (agentOwnerOf(task) === agentId) {
    const finish = lastFinish(task);
    if (!isClosedStatus(task.status) || !finish || finish.by === agentId) return undefined;
    return dropUndefined({ by: finish.by, how: task.status, at: finish.at, why: bareSummary(task) || undefined });
  }
  const gives = (task.ledger.changes ?? []).filter(({ kind }) => kind === 'give');
  const move = gives
    .map(lastMoveOf)
    .sort((a, b) => a.at - b.at)
    .at(-1);
  if (!move || move.by === agentId || move.from !== agentId) return undefined;
  return dropUndefined({ by: move.by, how: 'given', at: move.at, to: move.to ?? undefined });
}

/** Whether the agent has it again, from whom it was taken since then, or for whom it was closed. */
export function isBackSince(task: Task, agentId: string, since: number): boolean {
  if (agentOwnerOf(task) !== agentId || isClosedStatus(task.status)) return false;
  return (task.ledger.changes ?? []).some(({ kind, at, undone = 0, before, after }) => {
    if (kind === 'finish') return at >= since;
    const wasTaken = before.assigneeId === agentId && at >= since;
    return kind === 'give' && (wasTaken || (after.assigneeId === agentId && undone >= since));
  });
}

export function lastFinish(task: Task): TaskChange | undefined {
  return task.ledger.changes?.findLast(({ kind, undone }) => kind === 'finish' && undone === undefined);
}

/** Without the name of whoever dropped it. */
export function bareSummary(task: Task): string {
  return (task.result?.summary ?? '').replace(/^Dropped by [^:]*: /, '').trim();
}

/** Undoing a give takes the task from its receiver, just as the give took it from the owner before. */
function lastMoveOf({ by, at, before, after, undone, undoneBy }: TaskChange) {
  return undone === undefined
    ? { by, at, from: before.assigneeId, to: after.assigneeId }
    : { by: undoneBy ?? by, at: undone, from: after.assigneeId, to: before.assigneeId };
}
