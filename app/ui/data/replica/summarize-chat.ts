import { isCallNoteRow } from '../../../../common/chats/call-lines.ts';
import { chatKind } from '../../../../common/chats/chat-kind.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import { compareText } from '../../../../common/text/compare-text.ts';
import { isOwnLine, type Line, showsInPreview } from '../lines/line.ts';
import type { StoredChat } from './records.ts';

interface ChatFacts {
  /** In their order. */
  lines: readonly Line[];
  /** The last line that the person has read. */
  readId?: string;
  /** Lines after it count as unread. */
  countsUnread: boolean;
  openTasks: number;
  isTaskRoom: boolean;
}

/** The chat as the runtime would list it. */
export function summarizeChat({ readId: _, ...chat }: StoredChat, facts: ChatFacts): ChatSummary {
  const { lines, readId, countsUnread, openTasks, isTaskRoom } = facts;
  const readSeq = lines[placeOfRead(lines, readId)]?.seq ?? 0;
  const members = chat.members
    .filter(({ leftAt }) => leftAt === undefined)
    .map((member) => (member.memberId === humanId ? { ...member, readSeq } : member))
    .sort(memberOrder);
  const last = lines.findLast(showsInPreview);
  const isCounted = countsUnread && members.some(({ memberId }) => memberId === humanId);
  const counts = isCounted && (chat.settings.room || chatKind({ ...chat, members }) === 'main');
  const unread = counts ? lines.filter((line) => line.seq > readSeq && isNews(line)) : [];
  return dropUndefined<ChatSummary>({
    ...chat,
    lastSeq: lines.at(-1)?.seq ?? 0,
    lastMessageAt: last?.createdAt,
    members,
    unread: unread.length,
    importantUnread: unread.filter(({ priority }) => priority === 'important').length || undefined,
    openTasks,
    last: last as Message | undefined,
    task: isTaskRoom || undefined,
  });
}

/** Where the last line that was read stands. In place of one that was deleted counts the one before it: ids sort by time. */
export function placeOfRead(lines: readonly Line[], readId = ''): number {
  const place = lines.findLastIndex(({ id }) => id === readId);
  return place < 0 ? lines.findLastIndex(({ id }) => id < readId) : place;
}

function isNews(line: Line): boolean {
  return !(line.silent || line.state === 'streaming' || isOwnLine(line) || isCallNoteRow(line));
}

function memberOrder(a: Member, b: Member): number {
  const isPerson = ({ kind }: Member) => Number(kind === 'human');
  return a.joinedAt - b.joinedAt || isPerson(b) - isPerson(a) || compareText(a.memberId, b.memberId);
}
