import { chatKind } from '../../../../../common/chats/chat-kind.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { ChatSummary } from '../../../../../common/records/conversation.ts';
import { activeMembers } from '../../../data/chats/chat-members.ts';
import { isOwnLine, isSending, type Line } from '../../../data/lines/line.ts';

/** How far the person had read, when something in one of their own chats is unread. */
export function unreadStart(chat: ChatSummary): number | undefined {
  if (chat.unread === 0 || chatKind(chat) !== 'main') return undefined;
  return activeMembers(chat).find(({ memberId }) => memberId === humanId)?.readSeq;
}

export function isUnreadLine(line: Line, readSeq: number): boolean {
  return line.seq > readSeq && !line.silent && !isOwnLine(line);
}

/** Whoever has written since they opened the chat has read what came before. `lastSeq`: the last line then. */
export function unreadDivider(
  lines: readonly Line[],
  readSeq: number | undefined,
  lastSeq: number,
): { firstId: string; count: number } | undefined {
  if (readSeq === undefined) return undefined;
  if (lines.some((line) => isOwnLine(line) && (line.seq > lastSeq || isSending(line)))) return undefined;
  const unread = lines.filter((line) => isUnreadLine(line, readSeq));
  return unread[0] && { firstId: unread[0].id, count: unread.length };
}
