import { orderedPair } from '../../common/chats/direct-pair.ts';
import { dropUndefined } from '../../common/columns.ts';
import type { ChatSettings, ChatSummary, Member } from '../../common/records/conversation.ts';
import { sharedColumns, shownToMembers } from '../../common/records/shared-columns.ts';
import type { Services } from '../services.ts';
import { type ChatAccess, personChatAccess, personUnread, readsTime } from './chat-access.ts';
import { messageForPerson } from './message-for-person.ts';
import { idForPerson } from './person-ids.ts';
import { openTasksForPerson } from './readable-tasks.ts';

/** How far another human has read is theirs to know. */
export function memberForPerson(personId: string, member: Member): Member {
  const isOtherHuman = member.kind === 'human' && member.memberId !== personId;
  return { ...member, memberId: idForPerson(personId, member.memberId), readSeq: isOtherHuman ? 0 : member.readSeq };
}

/** A summary is made for the owner: its pin, draft, counts and last line are replaced by the colleague's. */
export function chatSummaryForPerson(
  services: Services,
  personId: string,
  chat: ChatSummary,
  access: ChatAccess,
): ChatSummary {
  const { unread, important } = personUnread(services.db, access);
  return dropUndefined({
    ...chat,
    createdBy: idForPerson(personId, chat.createdBy),
    pinned: false,
    draft: undefined,
    settings: settingsForPerson(services, personId, chat.settings),
    members: chat.members.map((member) => memberForPerson(personId, member)),
    unread,
    importantUnread: important || undefined,
    openTasks: chat.openTasks && openTasksForPerson(services.db, personId, chat.id),
    last:
      chat.last && readsTime(access, chat.last.createdAt) ? messageForPerson(services, personId, chat.last) : undefined,
  });
}

/** What kind of chat it is and how it looks; not how the owner has set up its agents. */
export function settingsForPerson(
  { db }: Pick<Services, 'db'>,
  personId: string,
  settings: ChatSettings,
): ChatSettings {
  const { directPair: pair, parentId } = settings;
  const shown = shownToMembers(sharedColumns.conversations.settings.fields);
  return dropUndefined<ChatSettings>({
    ...Object.fromEntries(Object.entries(settings).filter(([name]) => shown.includes(name))),
    directPair: pair && orderedPair(idForPerson(personId, pair[0]), idForPerson(personId, pair[1])),
    parentId: parentId && personChatAccess(db, personId, parentId)?.chat.id,
  });
}
