import { chatPane } from '../conversation/chats-area.tsx';
import { currentChatId } from '../data/chats/chat-store.ts';
import { FirstRunView } from '../first-run/first-run-view.tsx';
import type { Area, View } from '../frame/views/view.ts';

/** The first run is all that this area shows so far; afterwards its addresses lead to the chats. */
export const area: Area = {
  main: () => taskPane() ?? { ...firstRunPane, header: () => ({ title: 'Set up' }) },
  phone() {
    const task = taskPane();
    return task ? { ...task, pushed: true } : firstRunPane;
  },
};

const firstRunPane: View = { key: 'first-run', body: <FirstRunView /> };

function taskPane(): View | undefined {
  const room = currentChatId.value;
  return room ? { ...chatPane(room), key: `task:${room}` } : undefined;
}
