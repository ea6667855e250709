import { humanId } from '../ids.ts';
import type { Task, TaskStatus, WaitingOn } from '../records/task.ts';
import { dayMs } from '../time/durations.ts';

export const taskKinds = ['quest', 'todo'] as const;
/** Lists pick tasks by these words, so PCs with an older version would miss one of a new status: it is rather a new `waitingOn`. */
export const openStatuses = ['open', 'waiting'] as const;
export const closedStatuses = ['done', 'dropped'] as const;

/** Empty for an agent task that nobody has yet. */
export function assigneeOf(task: Pick<Task, 'assigneeId' | 'assigneeKind'>): string {
  return task.assigneeId ?? (task.assigneeKind === 'agent' ? '' : humanId);
}

/** Stands where a member's id would, for work that has yet to find its holder. */
export const teamWord = 'team';

export function holderOf(task: Pick<Task, 'assigneeKind' | 'assigneeId'>): string {
  return task.assigneeKind === 'team' ? teamWord : assigneeOf(task) || teamWord;
}

export function assignerOf(task: Pick<Task, 'assignedBy' | 'createdBy'>): string {
  return task.assignedBy ?? task.createdBy;
}

/**
 * Through whose hands it came to its holder, the last one first. Until it is given on, that is its maker, who may have made it
 * because somebody else had asked.
 */
export function giversOf(task: Task): string[] {
  const { createdBy, ledger } = task;
  const asker = assignerOf(task);
  const makers = asker === assigneeOf(task) ? [] : [createdBy];
  return [...new Set([...(ledger.givers?.toReversed() ?? makers), asker])];
}

/** A to-do that was given steps counts as a quest too. */
export function isQuest(task: Pick<Task, 'kind'> & { steps?: readonly unknown[] }): boolean {
  return task.kind === 'quest' || Boolean(task.steps?.length);
}

export function lastMoved(task: Pick<Task, 'ledger' | 'createdAt'>): number {
  return task.ledger.movedAt ?? task.createdAt;
}

/** Since when nothing has moved, though its time had come. */
export function standsStillSince(task: Pick<Task, 'ledger' | 'createdAt' | 'waitingOn' | 'at'>): number {
  return Math.max(lastMoved(task), task.waitingOn?.since ?? 0, task.at ?? 0);
}

/** How long open work stands still until its lists say so, and until others than its holder are told. */
export const stuckAfterMs = { shown: 2 * dayMs, managerTold: dayMs, nextManagerTold: 3 * dayMs } as const;

export function isClosedStatus(status: TaskStatus | undefined): status is (typeof closedStatuses)[number] {
  return status === 'done' || status === 'dropped';
}

export function isOpenTask({ status }: Pick<Task, 'status'>): boolean {
  return !isClosedStatus(status);
}

/** Whoever asked has been given the answer itself, and needs no other news of the end. */
export function wasAnswered({ assigneeKind, result, widget, status }: Task): boolean {
  return assigneeKind === 'human' && result?.answer !== undefined && (widget !== undefined || status === 'dropped');
}

export function pausedWait(who: string, since: number): WaitingOn {
  return { on: 'paused', who, why: 'Paused', since };
}

export function isPaused(task: Pick<Task, 'status' | 'waitingOn'>): boolean {
  return task.status === 'waiting' && task.waitingOn?.on === 'paused';
}

/** The agent that holds the task, if one does. */
export function agentOwnerOf(task: Pick<Task, 'assigneeId' | 'assigneeKind'>): string | undefined {
  return task.assigneeKind === 'agent' ? task.assigneeId : undefined;
}

export function waitsOnTasks(task: Pick<Task, 'status' | 'waitingOn'>): boolean {
  return task.status === 'waiting' && task.waitingOn?.on === 'task';
}

export function waitsOnMember(task: Pick<Task, 'status' | 'waitingOn'>, memberId: string): boolean {
  return task.status === 'waiting' && task.waitingOn?.on === 'who' && task.waitingOn.who === memberId;
}

/** Also the id of the task's room. */
export function rootTaskId(task: Pick<Task, 'id' | 'parentId'>): string {
  return task.parentId ?? task.id;
}
