import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Services } from '../../../services.ts';
import { personChatAccess } from '../../../visibility/chat-access.ts';
import { chatSummaryForPerson } from '../../../visibility/chat-for-person.ts';

const lastActivity = (chat: ChatSummary) => chat.lastMessageAt ?? chat.createdAt;

/** Archived chats too, and by recency alone: what the owner has pinned or hidden is the owner's matter. */
export function listPersonChats(services: Services, { id, role }: Person): ChatSummary[] {
  return services.chats
    .list({ includeHidden: true, forMember: role === 'ceo' ? undefined : id })
    .flatMap((chat) => {
      const access = chat.settings.system ? undefined : personChatAccess(services.db, id, chat.id);
      return access ? chatSummaryForPerson(services, id, chat, access) : [];
    })
    .sort((a, b) => lastActivity(b) - lastActivity(a));
}
