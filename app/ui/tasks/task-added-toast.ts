import type { Task } from '../../../common/records/task.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { showToast } from '../controls/notices/toasts.ts';
import { authorName } from '../data/organisation.ts';
import { isPersonTask } from './task-rules.ts';

export function showTaskAdded(task: Task, as: 'Task' | 'Part' = 'Task'): void {
  showToast({ title: `✓ ${as} → ${assigneeName(task)}`, body: task.title, taskId: task.id });
}

function assigneeName(task: Task): string {
  return task.assigneeKind === 'team' ? 'Auto' : isPersonTask(task) ? 'You' : authorName(assigneeOf(task));
}
