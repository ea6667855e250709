import './chat-list-sidebar.css';
import { minuteMs } from '../../../../common/time/durations.ts';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { useNow } from '../../controls/use-now.ts';
import { type Chat, chatList } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { activeAgentsById, runsInChat } from '../../data/organisation.ts';
import { chatGroup, isRecentChat, olderAfterDays, sortChats } from './chat-groups.ts';
import { ChatListSection } from './chat-list-section.tsx';
import { ChatTreeRows } from './chat-tree-rows.tsx';

export function ChatListSidebar() {
  const now = useNow(minuteMs);
  const listed = sortChats(chatList.value.filter(chatGroup), chatTitle);
  const inGroup = (group: ReturnType<typeof chatGroup>) => listed.filter((chat) => chatGroup(chat) === group);
  const isRecent = (chat: Chat) => isRecentChat(chat, now, activeAgentsById.value, runsInChat(chat.id).length > 0);
  const main = inGroup('main');

  if (listed.length === 0) return <Centered>{storeLoaded.value && <EmptyState>No chats yet.</EmptyState>}</Centered>;
  return (
    <div class="chat-list">
      <ChatTreeRows chats={main.filter(isRecent)} />
      <ChatListSection
        label={`Older than ${olderAfterDays} days`}
        storageKey="ot.olderChatsOpen"
        chats={main.filter((chat) => !isRecent(chat))}
      />
      <ChatListSection label="Team activity" storageKey="ot.teamActivityOpen" chats={inGroup('team')} />
      <ChatListSection label="Archived" storageKey="ot.archivedOpen" chats={inGroup('archived')} />
    </div>
  );
}
