import { humanId } from '../../../../common/ids.ts';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { humanTodos } from '../../data/tasks/task-store.ts';

/** The questions of a task and its parts that wait for the person, the most pressing first. */
export function roomAsks(roomId: string): TaskRecord[] {
  return humanTodos.value.filter(
    (todo) =>
      todo.messageId &&
      todo.status === 'open' &&
      todo.createdBy !== humanId &&
      (rootTaskId(todo) === roomId || todo.conversationId === roomId),
  );
}
