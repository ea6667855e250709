import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import type { Services } from '../services.ts';

/** What two say to each other alone is in no other agent's reach, whatever the method does with their chat. */
export function checkOthersChats({ chats }: Services, agentId: string, method: string, params: JsonObject): void {
  const { conversationId, conversationIds, id } = params;
  const ofLine =
    method.startsWith('messages.') && typeof id === 'string' ? chats.message(id)?.conversationId : undefined;
  const named = [conversationId, conversationIds, method.startsWith('chats.') ? id : ofLine].flat();
  for (const chatId of named) {
    const chat = typeof chatId === 'string' ? chats.get(chatId) : undefined;
    if (chat?.settings.direct && !chats.isMember(chat.id, agentId))
      throw new OstrelError('forbidden', 'This chat is between two others alone.', {
        details: { conversationId: chat.id },
      });
  }
}
