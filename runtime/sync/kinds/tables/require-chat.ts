import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import type { Database } from '../../../storage/database.ts';
import { NotHereYet } from '../sync-kind.ts';

/** Linked PCs read it. */
export const chatNotHere = 'its chat is not here';

export function requireChat(db: Database, chatId: string): void {
  if (!new ConversationStore(db).has(chatId)) throw chatMissing(chatId);
}

export function chatMissing(chatId: string): NotHereYet {
  return new NotHereYet(chatNotHere, 'conversations', chatId);
}
