import { computed } from '@preact/signals';
import { isMuted } from '../../../../common/chats/chat-level.ts';
import { chatGroup, compareChatRecency } from '../../../../common/chats/chat-list-rules.ts';
import { chatList } from '../../data/chats/chat-store.ts';

/** The person's own chats with lines that they have not read, the newest first. Muted ones don't call. */
export const unreadChats = computed(() =>
  chatList.value
    .filter((chat) => chat.unread > 0 && !isMuted(chat.settings) && chatGroup(chat) === 'main')
    .sort(compareChatRecency),
);
