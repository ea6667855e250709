import type { Task } from '../../../common/records/task.ts';
import { assigneeOf } from '../../../common/tasks/task-state.ts';
import { countOf, cutText } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { showToast } from '../controls/notices/toasts.ts';
import { authorName } from '../data/organisation.ts';
import { isPersonTask } from './task-rules.ts';

export function showTasksAdded(tasks: readonly Task[], as: 'Task' | 'Part' = 'Task'): void {
  const what = tasks.length > 1 ? countOf(tasks.length, as.toLowerCase()) : as;
  const who = listText([...new Set(tasks.map(assigneeName))]);
  const titles = tasks.map(({ title }) => title).join(' · ');
  showToast({ title: `✓ ${what} → ${who}`, body: cutText(titles, 300), taskId: tasks[0]?.id });
}

function assigneeName(task: Task): string {
  return task.assigneeKind === 'team' ? 'Auto' : isPersonTask(task) ? 'You' : authorName(assigneeOf(task));
}
