import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import type { TaskService } from '../work/task-service.ts';

export function removeOwnTodo(tasks: TaskService, taskId: string, by: string): void {
  const todo = tasks.get(taskId) ?? throwNotFound('To-do', { taskId });
  if (todo.assigneeKind !== 'human' || todo.createdBy !== by) {
    const text = 'Only to-dos you added can be removed. Use "Can\'t do this…" for the others.';
    throw new OstrelError('forbidden', text, { details: { taskId } });
  }
  tasks.remove(taskId, by);
}
