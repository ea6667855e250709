import { ConversationStore } from '../../../org/chats/stores/conversation-store.ts';
import type { Database } from '../../../storage/database.ts';
import { NotHereYet } from '../sync-kind.ts';

export function requireChat(db: Database, chatId: string): void {
  if (!new ConversationStore(db).has(chatId)) throw chatMissing(chatId);
}

export function chatMissing(chatId: string): NotHereYet {
  return new NotHereYet('its chat is not here', 'conversations', chatId);
}
