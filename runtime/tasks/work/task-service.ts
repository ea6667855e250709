import type { TaskView } from '../../../common/records/task.ts';
import type { TaskFilter } from '../store/task-filter.ts';

/** What the runtime needs of the task service so far. The service itself is not built yet. */
export interface TaskService {
  get(id: string): TaskView | undefined;
  list(filter: TaskFilter): TaskView[];
  finish(id: string, input: { status: 'done' | 'dropped'; summary: string; quiet?: boolean }, by: string): TaskView;
  /** `to` is a member, or "team" to let the work router choose. */
  give(id: string, to: string, by: string): Promise<unknown>;
}
