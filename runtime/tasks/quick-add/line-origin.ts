import { throwNotFound } from '../../../common/errors.ts';
import { humanId, isPersonId } from '../../../common/ids.ts';
import type { LineFrom } from '../../../common/methods/line-from-field.ts';
import { chatOrigin, type Origin, origins } from '../../../common/origin.ts';
import type { Message } from '../../../common/records/message.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import type { Services } from '../../services.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';

/**
 * What the author may not see reads exactly like what does not exist. `partner` is the person to whom they said it, alone
 * with them.
 */
export function lineOrigin(
  services: Services,
  from: LineFrom | undefined,
  authorId: string,
): { origin?: Origin; quote?: Message; partner?: string } {
  if (from === undefined) return {};
  if (typeof from === 'string') return { origin: { ...origins[from] } };
  const originOf = (chatId: string) => chatOrigin(chatId, chatTitleOf(services, chatId, humanId));
  if ('chat' in from) {
    if (readableFrom(services, authorId, from.chat) === undefined) throwNotFound('Chat', { conversationId: from.chat });
    return { origin: originOf(from.chat), partner: onlyPartner(services, from.chat, authorId) };
  }
  const quote = services.chats.message(from.message);
  const since = quote && readableFrom(services, authorId, quote.conversationId);
  if (!quote || since === undefined || quote.createdAt < since) throwNotFound('Message', { messageId: from.message });
  // What they said themselves was for the other one. Of what was said to them, they decide.
  const partner = quote.authorId === authorId ? onlyPartner(services, quote.conversationId, authorId) : undefined;
  return { origin: originOf(quote.conversationId), quote, partner };
}

/** The time from which on the author reads the chat; nothing when not at all. */
function readableFrom({ db, chats }: Services, authorId: string, chatId: string): number | undefined {
  return isPersonId(authorId) ? colleagueChatAccess(db, authorId, chatId)?.from : chats.get(chatId) && 0;
}
