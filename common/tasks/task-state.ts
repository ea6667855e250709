import { humanId } from '../ids.ts';
import type { Task, TaskStatus, WaitingOn } from '../records/task.ts';

export const taskKinds = ['quest', 'todo'] as const;
export const openStatuses = ['open', 'waiting'] as const;
export const closedStatuses = ['done', 'dropped'] as const;

/** Empty for an agent task that nobody has yet. */
export function assigneeOf(task: Pick<Task, 'assigneeId' | 'assigneeKind'>): string {
  return task.assigneeId ?? (task.assigneeKind === 'agent' ? '' : humanId);
}

export function assignerOf(task: Pick<Task, 'assignedBy' | 'createdBy'>): string {
  return task.assignedBy ?? task.createdBy;
}

export function isClosedStatus(status: TaskStatus | undefined): status is (typeof closedStatuses)[number] {
  return status === 'done' || status === 'dropped';
}

export function pausedWait(who: string, since: number): WaitingOn {
  return { on: 'paused', who, why: 'Paused', since };
}

export function isPaused(task: Pick<Task, 'status' | 'waitingOn'>): boolean {
  return task.status === 'waiting' && task.waitingOn?.on === 'paused';
}
