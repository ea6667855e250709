import type { Task } from '../../../common/records/task.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/** Runs what follows from a write, in order. A step that fails is logged; the write and the other steps stand. */
export function afterWrite({ log }: Services, task: Task, ...steps: (() => unknown)[]): void {
  for (const step of steps) guarded(log, 'a step after a task change failed', step, { taskId: task.id });
}
