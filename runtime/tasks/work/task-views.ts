import { humanId } from '../../../common/ids.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { chatTitleOf } from '../../org/names.ts';
import type { Services } from '../../server/services.ts';

/** One query for all their to-dos, and one look at each chat. */
export function taskViews(s: Services, tasks: readonly Task[]): TaskView[] {
  const children = s.tasks.repo.childrenOf(tasks.map(({ id }) => id));
  const chatIds = new Set(tasks.map(({ conversationId }) => conversationId));
  const titles = new Map([...chatIds].map((id) => [id, chatTitle(s, id)]));
  return tasks.map((task) => viewOf(s, task, children.get(task.id), titles.get(task.conversationId)));
}

export function taskView(s: Services, task: Task): TaskView {
  return viewOf(s, task, s.tasks.repo.children(task.id), chatTitle(s, task.conversationId));
}

function viewOf({ tasks }: Services, task: Task, steps: Task[] = [], conversationTitle = ''): TaskView {
  const progress = { done: steps.filter(({ status }) => status === 'done').length, total: steps.length };
  return { ...task, steps, progress, conversationTitle, running: tasks.isRunning(task.id) };
}

function chatTitle(s: Services, chatId: string | undefined): string {
  return chatId ? chatTitleOf(s, chatId, humanId) : '';
}
