import type { Task } from '../../../../../common/records/task.ts';
import { Badge } from '../../../controls/badge.tsx';
import { threadNews } from '../../../conversation/chat-list/thread-news.ts';
import { route } from '../../../foundation/routes/router.ts';

export function NewsDot({ task }: { task: Task }) {
  return threadNews(task.id) ? <Badge count="dot" label="New lines in its history" /> : null;
}

export function isSelected(taskId: string): boolean {
  return route.value.view === 'tasks' && route.value.task === taskId;
}
