import { ChatAvatar } from '../../../controls/avatars/chat-avatar.tsx';
import { Centered, EmptyState } from '../../../controls/empty-state.tsx';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { historyComplete } from '../../../data/lines/lines-store.ts';

/** Stands in a chat that has no line yet. */
export function ChatIntro({ conversationId }: { conversationId: string }) {
  const chat = chatsById.get(conversationId);
  if (!chat || !historyComplete(conversationId)) return null;
  return (
    <div class="chat-intro">
      <Centered>
        <ChatAvatar chat={chat} size={56} />
        <div>
          <h2>{chatTitle(chat)}</h2>
          <EmptyState>No messages yet.</EmptyState>
        </div>
      </Centered>
    </div>
  );
}
