// What each route shows. A view keeps its state while its key stays the same.
import type { ComponentChildren } from 'preact';
import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { AppMark, Spinner } from '../controls/spinner.tsx';
import { ChatListSidebar } from '../conversation/chat-list/chat-list-sidebar.tsx';
import { ChatView } from '../conversation/chat-view/chat-view.tsx';
import { storeLoaded } from '../data/load/load-all.ts';
import type { Route } from '../foundation/routes/route.ts';
import type { HeaderProps } from './frame-header.tsx';

export interface View {
  key: string;
  body: ComponentChildren;
  /** Absent when the view draws its own. */
  header?: HeaderProps;
}

export function sidebarView(_route: Route): View {
  return { key: 'chats', body: <ChatListSidebar />, header: { title: 'Chats' } };
}

export function mainView(route: Route): View {
  if (route.view === 'chat') return { key: `chat:${route.id}`, body: <ChatView conversationId={route.id} /> };
  return { key: 'chats', body: <NoChatOpen /> };
}

export function phoneView(route: Route): View {
  return route.view === 'chat' ? mainView(route) : sidebarView(route);
}

function NoChatOpen() {
  return (
    <Centered>
      {storeLoaded.value ? <AppMark size={40} /> : <Spinner />}
      {storeLoaded.value && <EmptyState>Choose a chat to talk to your agents.</EmptyState>}
    </Centered>
  );
}
