import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import type { Chat } from '../../data/chats/chat-store.ts';

/** The handlers that give an element the chat's menu, whose code comes when it is first asked for. */
export function useChatMenu(chat: Chat, options?: { open: boolean }) {
  return useContextMenu(async () => (await import('./chat-menu.ts')).chatMenu(chat, options));
}
