import { chatTitleFor } from '../../../common/chats/chat-title.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../member-names.ts';

/** A chat's title as one viewer sees it; empty when there is none. */
export function chatTitleOf(services: Services, chatId: string, viewerId: string): string {
  const chat = services.chats.get(chatId);
  return chat
    ? chatTitleFor(chat, services.chats.members(chatId), viewerId, (id) => knownMemberName(services, id))
    : '';
}
