import { orderedPair } from '../../common/chats/direct-pair.ts';
import { dropUndefined, eachField } from '../../common/columns.ts';
import type { ChatSettings, ChatSummary, Member } from '../../common/records/conversation.ts';
import { sharedColumns, shownToMembers } from '../../common/records/shared-columns.ts';
import type { Services } from '../services.ts';
import { type ChatAccess, colleagueChatAccess, colleagueUnread, readsTime } from './chat-access.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { messageForColleague } from './message-for-colleague.ts';
import { openTasksForColleague } from './readable-tasks.ts';
import { summaryFor } from './summary-for.ts';

/** How far another human has read is theirs to know. */
export function memberForColleague(personId: string, member: Member): Member {
  const { conversationId, memberId, kind, role, readSeq, joinedAt, leftAt } = member;
  const isOtherHuman = kind === 'human' && memberId !== personId;
  const shown = { memberId: idForColleague(personId, memberId), readSeq: isOtherHuman ? 0 : readSeq };
  return eachField({ conversationId, kind, role, joinedAt, leftAt, ...shown });
}

/** A summary is made for the owner: its pin, draft, counts and last line are replaced by the colleague's. */
export function chatSummaryForColleague(
  services: Pick<Services, 'db' | 'settings' | 'agents' | 'people'>,
  personId: string,
  chat: ChatSummary,
  access: ChatAccess,
): ChatSummary {
  const { unread, important } = colleagueUnread(services.db, access);
  return summaryFor('colleague', chat, {
    createdBy: idForColleague(personId, chat.createdBy),
    pinned: false,
    settings: settingsForColleague(services, personId, chat.settings),
    members: chat.members.map((member) => memberForColleague(personId, member)),
    unread,
    importantUnread: important || undefined,
    openTasks: chat.openTasks && openTasksForColleague(services.db, personId, chat.id),
    last:
      chat.last && readsTime(access, chat.last.createdAt)
        ? messageForColleague(services, personId, chat.last)
        : undefined,
  });
}

/** What kind of chat it is and how it looks; not how the owner has set up its agents. */
export function settingsForColleague(
  { db }: Pick<Services, 'db'>,
  personId: string,
  settings: ChatSettings,
): ChatSettings {
  const { directPair: pair, parentId } = settings;
  const shown = shownToMembers(sharedColumns.conversations.settings.fields);
  return dropUndefined<ChatSettings>({
    ...Object.fromEntries(Object.entries(settings).filter(([name]) => shown.includes(name))),
    directPair: pair && orderedPair(idForColleague(personId, pair[0]), idForColleague(personId, pair[1])),
    parentId: parentId && colleagueChatAccess(db, personId, parentId)?.chat.id,
  });
}
