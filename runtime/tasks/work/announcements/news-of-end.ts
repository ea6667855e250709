import type { Task } from '../../../../common/records/task.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import type { WorkWake } from '../wake-or-notify.ts';

/** By how often it was opened again within a minute. */
const restsMs = [0, 5 * secondMs];
const longRestMs = 20 * secondMs;

/**
 * When agents hear of a task's end: now, unless it was open again just before. Who ticks it, takes that back and ticks it again
 * may go on so, and each time would cost turns.
 */
export function endHeardAt({ clock }: Pick<Services, 'clock'>, { ledger }: Task): number {
  const now = clock.now();
  const since = now - minuteMs;
  const takenBack = ledger.changes?.filter(
    ({ kind, at, undone = 0, before, after }) =>
      (kind === 'finish' && undone > since) ||
      (at > since && isClosedStatus(before.status ?? undefined) && after.status === 'open'),
  );
  return now + (restsMs[takenBack?.length ?? 0] ?? longRestMs);
}

/** The same for a wake that tells of the end alone: what waits for that goes without a word when the end is taken back again. */
export function restingNews(services: Pick<Services, 'clock'>, task: Task): Pick<WorkWake, 'key' | 'dueAt'> {
  const dueAt = endHeardAt(services, task);
  return dueAt > services.clock.now() ? { key: restingKey(task.id), dueAt } : {};
}

export function restingKey(taskId: string): string {
  return `rests:${taskId}`;
}
