import type { IndexedBlock } from '../../../common/blocks/message/message-blocks.ts';
import type { Message } from '../../../common/records/message.ts';
import type { TaskResult, TaskView } from '../../../common/records/task.ts';
import type { TaskFilter } from '../store/task-filter.ts';

interface FinishInput extends Partial<Pick<TaskResult, 'evidence' | 'answer' | 'quiet'>> {
  status: 'done' | 'dropped';
  summary: string;
}

/** What the runtime needs of the task service so far. The service itself is not built yet. */
export interface TaskService {
  get(id: string): TaskView | undefined;
  list(filter: TaskFilter): TaskView[];
  update(id: string, patch: { fact?: string }, by: string): TaskView;
  finish(id: string, input: FinishInput, by: string): TaskView;
  ingestBlocks(line: Message, blocks: IndexedBlock[]): void;
  /** `to` is a member, or "team" to let the work router choose. */
  give(id: string, to: string, by: string): Promise<unknown>;
}
