import { orderedPair } from '../../common/chats/direct-pair.ts';
import { dropUndefined } from '../../common/columns.ts';
import type { ChatSettings, ChatSummary, Member } from '../../common/records/conversation.ts';
import { sharedColumns, shownToMembers } from '../../common/records/shared-columns.ts';
import type { Services } from '../services.ts';
import { type ChatAccess, colleagueChatAccess, colleagueUnread, readsTime } from './chat-access.ts';
import { idForColleague } from './ids-for-colleague.ts';
import { messageForColleague, messageForOutsider } from './lines-for-others.ts';
import { openTasksForColleague } from './readable-tasks.ts';
import { formForColleague, inForm, notToOutsider, toAll, toldTo, toNone } from './told.ts';

/** A summary is made for the owner: its pin, draft, counts and last line are replaced by the reader's. */
const summaryTells = {
  id: toAll,
  title: toAll,
  titleNamed: toAll,
  spaceId: notToOutsider,
  createdBy: formForColleague,
  pinned: inForm,
  settings: inForm,
  createdAt: toAll,
  updatedAt: toAll,
  archivedAt: toAll,
  lastMessageAt: toAll,
  lastSeq: toAll,
  members: inForm,
  unread: inForm,
  importantUnread: { ...inForm, outsider: 'none' },
  openTasks: formForColleague,
  last: inForm,
  task: toAll,
  ofCompany: toAll,
  ofOthers: toAll,
  deserted: toAll,
  /** What the person types is said to nobody before they send it. */
  draft: toNone,
} as const satisfies Record<keyof ChatSummary, object>;

const memberTells = {
  conversationId: toAll,
  memberId: formForColleague,
  kind: toAll,
  role: toAll,
  /** How far another human has read is theirs to know. */
  readSeq: inForm,
  joinedAt: toAll,
  leftAt: toAll,
} as const satisfies Record<keyof Member, object>;

export function chatSummaryForAgent(chat: ChatSummary): ChatSummary {
  return toldTo('agent', chat, summaryTells, {});
}

export function chatSummaryForOutsider(chat: ChatSummary): ChatSummary {
  const { members, last } = chat;
  return toldTo('outsider', chat, summaryTells, {
    settings: {},
    pinned: false,
    unread: 0,
    members: members.map((member) => toldTo('outsider', member, memberTells, { readSeq: 0 })),
    last: last && last.state !== 'streaming' ? messageForOutsider(last) : undefined,
  });
}

export function chatSummaryForColleague(
  services: Pick<Services, 'db' | 'settings' | 'agents' | 'people'>,
  personId: string,
  chat: ChatSummary,
  access: ChatAccess,
): ChatSummary {
  const { unread, important } = colleagueUnread(services.db, access);
  return toldTo('colleague', chat, summaryTells, {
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

export function memberForColleague(personId: string, member: Member): Member {
  const isOtherHuman = member.kind === 'human' && member.memberId !== personId;
  return toldTo('colleague', member, memberTells, {
    memberId: idForColleague(personId, member.memberId),
    readSeq: isOtherHuman ? 0 : member.readSeq,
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
