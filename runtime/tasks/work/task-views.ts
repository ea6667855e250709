import { humanId } from '../../../common/ids.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { chatTitleOf } from '../../org/chats/chat-title-of.ts';
import type { Services } from '../../services.ts';

/** One query for all their to-dos, and one look at each chat. */
export function taskViews(services: Services, tasks: readonly Task[]): TaskView[] {
  const children = services.tasks.repo.childrenOf(tasks.map(({ id }) => id));
  const chatIds = new Set(tasks.map(({ conversationId }) => conversationId));
  const titles = new Map([...chatIds].map((id) => [id, chatTitle(services, id)]));
  return tasks.map((task) => viewOf(services, task, children.get(task.id), titles.get(task.conversationId)));
}

export function taskView(services: Services, task: Task): TaskView {
  return viewOf(services, task, services.tasks.repo.children(task.id), chatTitle(services, task.conversationId));
}

function viewOf({ tasks }: Services, task: Task, steps: Task[] = [], conversationTitle = ''): TaskView {
  const progress = { done: steps.filter(({ status }) => status === 'done').length, total: steps.length };
  return { ...task, steps, progress, conversationTitle, running: tasks.isRunning(task.id) };
}

function chatTitle(services: Services, chatId: string | undefined): string {
  return chatId ? chatTitleOf(services, chatId, humanId) : '';
}
