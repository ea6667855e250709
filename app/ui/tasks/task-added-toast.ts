import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import { showToast } from '../controls/notices/toasts.ts';
import { authorName } from '../data/organisation.ts';

export function showTaskAdded(task: Task, as: 'Task' | 'Part' = 'Task'): void {
  showToast({ title: `✓ ${as} → ${assigneeName(task)}`, body: task.title, taskId: task.id });
}

function assigneeName(task: Task): string {
  const agentId = agentOwnerOf(task);
  return agentId ? authorName(agentId) : task.assigneeKind === 'team' ? 'Auto' : 'You';
}
