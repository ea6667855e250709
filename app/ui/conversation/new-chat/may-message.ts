import { directPairOf } from '../../../../common/chats/direct-pair.ts';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import { type Chat, chatList } from '../../data/chats/chat-store.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { canStartChats } from '../../frame/overlays/overlays.ts';

/** A colleague who may start no chats still goes on in those that they have. */
export function mayMessage(memberId: string): boolean {
  if (canStartChats()) return true;
  const isBarred = session.value?.person?.scopes.startChats === false;
  const isDirect = (chat: Chat) =>
    chatPartner(chat)?.memberId === memberId && directPairOf(chat.settings, activeMembers(chat)) !== undefined;
  return canCall('chats.direct') && (!isBarred || chatList.value.some(isDirect));
}
