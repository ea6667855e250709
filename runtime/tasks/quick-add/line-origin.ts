import { throwNotFound } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { LineFrom } from '../../../common/methods/line-from-field.ts';
import { chatOrigin, type Origin, origins } from '../../../common/origin.ts';
import type { Message } from '../../../common/records/message.ts';
import { chatTitleOf } from '../../org/chats/chat-title-of.ts';
import type { Services } from '../../services.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';

/** What the author may not see reads exactly like what does not exist. */
export function lineOrigin(
  services: Services,
  from: LineFrom | undefined,
  authorId: string,
): { origin?: Origin; quote?: Message } {
  if (from === undefined) return {};
  if (typeof from === 'string') return { origin: { ...origins[from] } };
  const originOf = (chatId: string) => chatOrigin(chatId, chatTitleOf(services, chatId, humanId));
  if ('chat' in from) {
    if (readableFrom(services, authorId, from.chat) === undefined) throwNotFound('Chat', { conversationId: from.chat });
    return { origin: originOf(from.chat) };
  }
  const quote = services.chats.message(from.message);
  const since = quote && readableFrom(services, authorId, quote.conversationId);
  if (!quote || since === undefined || quote.createdAt < since) throwNotFound('Message', { messageId: from.message });
  return { origin: originOf(quote.conversationId), quote };
}

/** The time from which on the author reads the chat; nothing when not at all. */
function readableFrom({ db, chats }: Services, authorId: string, chatId: string): number | undefined {
  return isPersonId(authorId) ? colleagueChatAccess(db, authorId, chatId)?.from : chats.get(chatId) && 0;
}
