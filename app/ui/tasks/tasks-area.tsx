import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { chatPane } from '../conversation/chats-area.tsx';
import { currentChatId } from '../data/chats/chat-store.ts';
import { inFirstRun } from '../data/settings.ts';
import type { Area, View } from '../frame/views/view.ts';

export const area: Area = {
  main: () => taskPane() ?? tasksPane(),
  phone() {
    const task = taskPane();
    return task ? { ...task, pushed: true } : tasksPane();
  },
};

function taskPane(): View | undefined {
  const room = currentChatId.value;
  return room ? { ...chatPane(room), key: `task:${room}` } : undefined;
}

function tasksPane(): View {
  if (inFirstRun.value) return { key: 'first-run', body: <NotBuilt name="The first run" /> };
  return { key: 'tasks', body: <NotBuilt name="The tasks view" /> };
}

function NotBuilt({ name }: { name: string }) {
  return (
    <Centered>
      <EmptyState>{name} is not built yet.</EmptyState>
    </Centered>
  );
}
