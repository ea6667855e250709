import { currentChatId } from '../data/chats/chat-store.ts';
import { messageJump } from '../foundation/page-signals.ts';
import { goTo } from '../foundation/routes/router.ts';

/** Opens a chat at one of its lines. */
export function showMessage(conversationId: string, messageId: string): void {
  if (currentChatId.peek() !== conversationId) goTo.chat(conversationId);
  messageJump.value = { conversationId, messageId };
}
