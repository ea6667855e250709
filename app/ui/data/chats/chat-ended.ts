import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { activeMembers } from './chat-members.ts';

type Ending = Pick<ChatSummary, 'members' | 'settings' | 'ofCompany' | 'task'>;

/** Why nobody would get what is written there. Nothing for a chat that goes on. */
export function endOfChat(chat: Ending): string | undefined {
  const members = activeMembers(chat);
  const isIn = members.some(({ memberId }) => memberId === humanId);
  if (chat.ofCompany && !isIn && !chat.task)
    return 'You are no longer in this chat, so nobody would get what you write here.';
  if (chat.settings.wasDirect && isIn && members.length === 1)
    return 'This chat has ended: nobody else is in it any more.';
  return undefined;
}
