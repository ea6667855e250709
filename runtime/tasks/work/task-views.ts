import { humanId } from '../../../common/ids.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { chatTitleOf, chatTitlesOf } from '../../visibility/chat-title-of.ts';
import { companysAmong } from '../../visibility/company-chats.ts';

/** One query for all their to-dos, one for their chats, and one for whose they are. */
export function taskViews(services: Services, tasks: readonly Task[]): TaskView[] {
  const children = services.tasks.repo.childrenOf(tasks.map(({ id }) => id));
  const chatIds = new Set(tasks.flatMap(({ conversationId }) => conversationId ?? []));
  const titles = chatTitlesOf(services, [...chatIds], humanId);
  const placed = placing(services, [...tasks, ...[...children.values()].flat()]);
  return tasks.map((task) => {
    const title = task.conversationId && titles.get(task.conversationId);
    return viewOf(services, placed(task), children.get(task.id)?.map(placed), title);
  });
}

export function taskView(services: Services, task: Task): TaskView {
  const { id, conversationId } = task;
  const title = conversationId && chatTitleOf(services, conversationId, humanId);
  const children = services.tasks.repo.children(id);
  const placed = placing(services, [task, ...children]);
  return viewOf(services, placed(task), children.map(placed), title);
}

/** Says of each of them whether it is the company's, on a member's PC. */
function placing(services: Services, tasks: readonly Task[]): (task: Task) => Task {
  const ids = tasks.map(({ id }) => id);
  const companys = companysAmong(services, 'tasks', ids);
  return (task) => (companys.has(task.id) ? { ...task, ofCompany: true } : task);
}

function viewOf(services: Services, task: Task, steps: Task[] = [], conversationTitle = ''): TaskView {
  const progress = { done: steps.filter(({ status }) => status === 'done').length, total: steps.length };
  return { ...task, steps, progress, conversationTitle, running: services.tasks.isRunning(task.id) };
}
