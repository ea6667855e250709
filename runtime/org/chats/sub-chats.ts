import { ownInChat, ownInChatPatch, parentFor } from '../../../common/chats/own-in-chat.ts';
import { type ErrorCode, OstrelError } from '../../../common/errors.ts';
import { isOtherHuman, systemId } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { Services } from '../../services.ts';
import { hasOwnersSay } from '../../visibility/partner.ts';

/** Puts a chat under another one, one level deep, or with `null` on top again: for a partner on their own list alone. */
export function setChatParent(
  services: Services,
  chatId: string,
  parentId: string | null,
  actor: string,
): Conversation {
  const { chat, top } = checkChatParent(services, chatId, parentId, actor);
  if (isOtherHuman(actor)) {
    const own = { ...ownInChat(chat.settings, actor), parentId: top ?? null };
    return services.chats.update(chatId, { settings: ownInChatPatch(actor, own) }, actor);
  }
  return chat.settings.parentId === top ? chat : services.chats.update(chatId, { settings: { parentId: top } }, actor);
}

/** Throws where it can't sit there. */
export function checkChatParent(services: Services, chatId: string, parentId: string | null, actor: string) {
  const chat = requireChat(services, chatId);
  requireMemberActor(services, chatId, actor);
  const top = parentId === null ? undefined : topChatFor(services, chat, parentId, actor);
  if (top !== undefined) requireMemberActor(services, top, actor);
  return { chat, top };
}

function topChatFor({ chats }: Services, chat: Conversation, parentId: string, actor: string): string {
  const refusal = (code: ErrorCode, message: string) =>
    new OstrelError(code, message, { details: { conversationId: chat.id, parentId } });
  if (parentId === chat.id) throw refusal('conflict', 'A chat sits under another chat, not under itself.');
  const parent = chats.get(parentId);
  if (!parent) throw refusal('not_found', `Chat ${parentId} not found.`);
  if (chat.settings.system || parent.settings.system) {
    throw refusal('conflict', 'This chat belongs to the app and stays where it is.');
  }
  if (
    chats.conversationStore.list({ includeArchived: true }).some((one) => parentFor(one.settings, actor) === chat.id)
  ) {
    throw refusal('conflict', 'This chat has sub-chats of its own, so it stays on top (one level).');
  }
  return parentFor(parent.settings, actor) ?? parentId;
}

/** In the words an agent reads: it names the chat. */
function requireChat(services: Services, chatId: string): Conversation {
  const chat = services.chats.get(chatId);
  if (!chat) throw new OstrelError('not_found', `Chat ${chatId} not found.`, { details: { conversationId: chatId } });
  return chat;
}

function requireMemberActor(services: Services, chatId: string, actor: string): void {
  if (hasOwnersSay(services, actor) || actor === systemId || services.chats.isMember(chatId, actor)) return;
  throw new OstrelError('forbidden', `I am not a member of chat ${chatId}.`, { details: { conversationId: chatId } });
}
