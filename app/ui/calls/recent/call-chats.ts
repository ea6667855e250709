// The chats that can be called, as the calls page sorts them.
import { humanId } from '../../../../common/ids.ts';
import type { RecentCall } from '../../../../common/methods/calls.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';

interface Wanted {
  query?: string;
  title(chat: Chat): string;
}

/** "bar" for a group. `call` stands in for a chat that this page does not know. */
export function chatVariant(chat: Chat | undefined, call?: Pick<RecentCall, 'agents'>): 'bar' | 'row' {
  const isGroup = chat ? chat.task || othersIn(chat).length > 1 : (call?.agents.length ?? 0) > 1;
  return isGroup ? 'bar' : 'row';
}

export function isCallRoom(chat: Chat): boolean {
  return chat.settings.room === true || chatVariant(chat) === 'bar';
}

export function roomsForCalls(chats: readonly Chat[], wanted: Wanted): Chat[] {
  const isDefault = ({ settings }: Chat) => Number(settings.defaultRoom ?? false);
  return chats
    .filter((chat) => !chat.archivedAt && !chat.task && isCallRoom(chat) && (chat.settings.room || isMember(chat)))
    .filter((chat) => matches(chat, wanted))
    .sort((a, b) => isDefault(b) - isDefault(a));
}

export function directChatsWithoutCalls(chats: readonly Chat[], calls: readonly RecentCall[], wanted: Wanted): Chat[] {
  const called = new Set(calls.map(({ conversationId }) => conversationId));
  return chats.filter(
    (chat) =>
      !called.has(chat.id) &&
      !chat.archivedAt &&
      !chat.settings.system &&
      !isCallRoom(chat) &&
      isMember(chat) &&
      othersIn(chat).length > 0 &&
      matches(chat, wanted),
  );
}

const isMember = (chat: Chat) => activeMembers(chat).some(({ memberId }) => memberId === humanId);
const othersIn = (chat: Chat) => activeMembers(chat).filter(({ memberId }) => memberId !== humanId);

function matches(chat: Chat, { query = '', title }: Wanted): boolean {
  return isFoundIn(query, title(chat));
}
