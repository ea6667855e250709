import { findDirectChat } from '../../../../common/chats/find-direct-chat.ts';
import { type Chat, chatList } from '../../data/chats/chat-store.ts';
import { ownManager } from '../../data/own-manager.ts';
import { goTo } from '../../foundation/routes/router.ts';

/** The tour walks over the Manager's chat; without one there is none. */
export function tourChat(): Chat | undefined {
  const lead = ownManager.value;
  return lead && findDirectChat(chatList.value, lead.id);
}

export async function showTour(): Promise<void> {
  const chat = tourChat();
  if (!chat) return;
  goTo.chat(chat.id);
  await (await import('./start-spotlight.tsx')).startSpotlight();
}
