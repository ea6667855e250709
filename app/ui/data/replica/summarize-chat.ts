import { showsInPreview } from '../../../../common/chats/call-lines.ts';
import { chatKind } from '../../../../common/chats/chat-kind.ts';
import { isNoticed, isTaskDoneForOwner, maxUnread } from '../../../../common/chats/line-news.ts';
import { isDeserted, memberOrder } from '../../../../common/chats/who-is-in.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isOwnLine, type Line } from '../lines/line.ts';
import type { ReadMark, StoredChat } from './records.ts';

interface ChatFacts {
  /** In their order. */
  lines: readonly Line[];
  /** The last line that the person has read. */
  read?: ReadMark;
  /** Lines after it count as unread. */
  countsUnread: boolean;
  openTasks: number;
  taskOf(id: string): Task | undefined;
}

/** The chat as the runtime would list it, where each rule that is not the database's own comes from `common/`. */
export function summarizeChat({ read: _, isTaskRoom, ...chat }: StoredChat, facts: ChatFacts): ChatSummary {
  const { lines, read, countsUnread, openTasks, taskOf } = facts;
  const place = placeOfRead(lines, read);
  const readSeq = lines[place]?.seq ?? 0;
  const members = chat.members
    .filter(({ leftAt }) => leftAt === undefined)
    .map((member) => (member.memberId === humanId ? { ...member, readSeq } : member))
    .sort(memberOrder);
  const isCounted = countsUnread && members.some(({ memberId }) => memberId === humanId);
  const counts = isCounted && (chat.settings.room || chatKind({ ...chat, members }) === 'main');
  const isNews = (line: Line) =>
    !isOwnLine(line) && (isNoticed(line) || isTaskDoneForOwner(line, taskOf(line.taskId ?? '')));
  const unread = counts
    ? lines
        .slice(place + 1)
        .filter(isNews)
        .slice(-maxUnread)
    : [];
  // A phone lets go of old lines.
  const spoken = [chat.lastMessageAt, read?.at, lines.findLast(({ silent }) => !silent)?.createdAt];
  return dropUndefined<ChatSummary>({
    ...chat,
    lastSeq: lines.at(-1)?.seq ?? 0,
    lastMessageAt: Math.max(...spoken.map((at = 0) => at)) || undefined,
    members,
    unread: unread.length,
    importantUnread: unread.filter(({ priority }) => priority === 'important').length || undefined,
    openTasks,
    last: lines.findLast(showsInPreview) as Message | undefined,
    task: isTaskRoom || taskOf(chat.id) !== undefined || undefined,
    deserted: isDeserted(chat.members) || undefined,
  });
}

/** Where the last line that was read stands. In place of one that is gone counts the one before it: ids sort by time. */
export function placeOfRead(lines: readonly Line[], { id, at }: ReadMark = { id: '' }): number {
  const place = lines.findLastIndex((line) => line.id === id);
  if (place >= 0) return place;
  return lines.findLastIndex((line) => (at === undefined ? line.id < id : line.createdAt <= at));
}
