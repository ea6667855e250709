import { directPairOf } from '../../../../common/chats/direct-pair.ts';
import { hasMember } from '../../../../common/chats/members.ts';
import type { Conversation, Member } from '../../../../common/records/conversation.ts';
import type { ConversationStore } from '../stores/conversation-store.ts';

/** After member changes: a one-to-one chat that lost one of its two is an ordinary chat, named after who left. */
export function recheckDirectChat(
  store: ConversationStore,
  chat: Conversation,
  membersBefore: readonly Member[],
  nameOf: (memberId: string) => string,
): void {
  if (!chat.settings.direct) return;
  const pair = directPairOf(chat.settings, membersBefore);
  const members = store.members(chat.id);
  const gone = pair?.find((id) => !hasMember(members, id));
  if (pair && gone === undefined) {
    if (!chat.settings.directPair) store.update({ ...chat, settings: { ...chat.settings, directPair: pair } });
    return;
  }
  const title = gone !== undefined && !chat.title.trim() && members.length < 2 ? nameOf(gone) : chat.title;
  const settings = { ...chat.settings, direct: undefined, directPair: undefined, wasDirect: true };
  store.update({ ...chat, title, settings });
}
