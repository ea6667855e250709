import { AppMark } from '../controls/app-mark.tsx';
import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { Spinner } from '../controls/spinner.tsx';
import { storeLoaded } from '../data/load/store-state.ts';
import type { Area, View } from '../frame/views/view.ts';
import { ChatListSidebar } from './chat-list/chat-list-sidebar.tsx';
import { chatsHeader } from './chat-list/chats-header.ts';
import { ChatView } from './chat-view/chat-view.tsx';
import { swipeReply } from './chat-view/message-list/message-row/tools/reply-to-line.ts';

export const chatListView: View = { key: 'chats', body: <ChatListSidebar />, header: chatsHeader };

export const chatsArea: Area = {
  main: (route) => (route.view === 'chat' ? chatPane(route.id) : { key: 'chats', body: <NoChatOpen /> }),
  phone: (route) =>
    route.view === 'chat'
      ? { ...chatPane(route.id), pushed: true, hasArea: true, reply: swipeReply(route.id) }
      : chatListView,
};

function chatPane(id: string): View {
  return { key: `chat:${id}`, body: <ChatView conversationId={id} /> };
}

function NoChatOpen() {
  return (
    <Centered>
      {storeLoaded.value ? <AppMark size={40} /> : <Spinner />}
      {storeLoaded.value && <EmptyState>Choose a chat to talk to your agents.</EmptyState>}
    </Centered>
  );
}
