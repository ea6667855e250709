import { lazyView } from '../controls/lazy.tsx';
import { swipeReply } from '../conversation/chat-view/message-list/message-row/tools/reply-to-line.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { settingUp } from '../data/settings.ts';
import type { Route } from '../foundation/routes/route.ts';
import type { Area, View } from '../frame/views/view.ts';
import { taskSearchBox } from './page/task-search.tsx';
import { TasksPage } from './page/tasks-page.tsx';
import { QuestNav } from './quest-nav.tsx';
import { TaskThread } from './thread/task-thread.tsx';

const LazyFirstRun = lazyView(async () => (await import('../first-run/first-run-view.tsx')).FirstRunView);

const firstRunPane: View = { key: 'first-run', body: <LazyFirstRun /> };
const tasksPane: View = { key: 'tasks', body: <TasksPage /> };
const questNav: View = { key: 'quests', body: <QuestNav />, header: () => ({ title: 'Tasks' }) };

/** Until the first run is over, its cards stand in the page's place. */
export const area: Area = {
  sidebar: () => questNav,
  main: (route) =>
    threadPane(route) ?? (settingUp() ? { ...firstRunPane, header: () => ({ title: 'Set up' }) } : tasksPane),
  phone(route) {
    const thread = threadPane(route);
    if (thread) return { ...thread, pushed: true, reply: swipeReply(currentChatId.value ?? '') };
    return settingUp() ? firstRunPane : { ...tasksPane, header: () => ({ search: taskSearchBox() }) };
  },
};

function threadPane(route: Route): View | undefined {
  const taskId = route.view === 'tasks' && route.task;
  return taskId ? { key: `task:${currentChatId.value}`, body: <TaskThread taskId={taskId} /> } : undefined;
}
