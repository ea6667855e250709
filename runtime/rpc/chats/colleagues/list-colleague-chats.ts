import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Services } from '../../../services.ts';
import { colleagueChatAccess } from '../../../visibility/chat-access.ts';
import { chatSummaryForColleague } from '../../../visibility/chats-for-others.ts';

const lastActivity = (chat: ChatSummary) => chat.lastMessageAt ?? chat.createdAt;

/** Archived chats too, and by recency alone: what the owner has pinned or hidden is the owner's matter. */
export function listColleagueChats(services: Services, { id, role }: Person): ChatSummary[] {
  return services.chats
    .list({ includeHidden: true, forMember: role === 'ceo' ? undefined : id })
    .flatMap((chat) => {
      const access = chat.settings.system ? undefined : colleagueChatAccess(services.db, id, chat.id);
      return access ? chatSummaryForColleague(services, id, chat, access) : [];
    })
    .sort((a, b) => lastActivity(b) - lastActivity(a));
}
