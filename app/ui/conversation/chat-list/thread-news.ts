import { signal } from '@preact/signals';
import { chatsById } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';

/** The task rooms with unread lines; the chat list does not bring them. */
const threadNewsIds = signal<readonly string[]>([]);
let following = false;

/** Whether a chat or a task's room holds unread lines. */
export function threadNews(chatId: string): boolean {
  if (!following) {
    following = true;
    rpc.onOpen(loadThreadNews);
    if (rpc.isOpen) void loadThreadNews();
  }
  const chat = chatsById.get(chatId);
  return chat ? chat.unread > 0 : threadNewsIds.value.includes(chatId);
}

async function loadThreadNews(): Promise<void> {
  threadNewsIds.value = await rpc.call('chats.threadNews').catch(() => threadNewsIds.peek());
}
