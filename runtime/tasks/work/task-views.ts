import { humanId } from '../../../common/ids.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { chatTitleOf, chatTitlesOf } from '../../org/chats/chat-title-of.ts';
import type { Services } from '../../services.ts';
import { originOf } from '../../sync/members/company-chats.ts';

/** One query for all their to-dos, and one look at each chat. */
export function taskViews(services: Services, tasks: readonly Task[]): TaskView[] {
  const children = services.tasks.repo.childrenOf(tasks.map(({ id }) => id));
  const chatIds = new Set(tasks.flatMap(({ conversationId }) => conversationId ?? []));
  const titles = chatTitlesOf(services, [...chatIds], humanId);
  return tasks.map((task) =>
    viewOf(services, task, children.get(task.id), task.conversationId && titles.get(task.conversationId)),
  );
}

export function taskView(services: Services, task: Task): TaskView {
  const { id, conversationId } = task;
  const title = conversationId && chatTitleOf(services, conversationId, humanId);
  return viewOf(services, task, services.tasks.repo.children(id), title);
}

function viewOf(services: Services, task: Task, children: Task[] = [], conversationTitle = ''): TaskView {
  const isView = ({ id }: Task) => originOf(services, 'tasks', id) !== undefined;
  const placed = (one: Task): Task => (isView(one) ? { ...one, ofCompany: true } : one);
  const steps = children.map(placed);
  const progress = { done: steps.filter(({ status }) => status === 'done').length, total: steps.length };
  return { ...placed(task), steps, progress, conversationTitle, running: services.tasks.isRunning(task.id) };
}
