import { chatKind } from '../../../../common/chats/chat-kind.ts';
import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { dayMs } from '../../../../common/time/durations.ts';

export const olderAfterDays = 7;

/** Nothing for a chat that is not listed: the app's own, and the rooms of tasks. */
export function chatGroup(chat: ChatSummary): 'main' | 'team' | 'archived' | undefined {
  const kind = chatKind(chat);
  if (kind === 'system' || chat.task) return undefined;
  return chat.archivedAt === undefined ? kind : 'archived';
}

/** Pinned chats first, one-to-one chats without a line last, else the most recent first. */
export function sortChats(chats: readonly ChatSummary[], nameOf: (chat: ChatSummary) => string): ChatSummary[] {
  return chats.toSorted(
    (a, b) => Number(b.pinned) - Number(a.pinned) || compareChatRecency(a, b) || nameOf(a).localeCompare(nameOf(b)),
  );
}

export function compareChatRecency(a: ChatSummary, b: ChatSummary): number {
  return (
    Number(isEmptyDirect(a)) - Number(isEmptyDirect(b)) ||
    (b.lastMessageAt ?? b.createdAt) - (a.lastMessageAt ?? a.createdAt)
  );
}

/** Somebody works in the chat or waits there, so no list folds it away. */
export function isGoingOn({ unread, openTasks }: ChatSummary, isBusy: boolean): boolean {
  return unread > 0 || openTasks > 0 || isBusy;
}

export function isRecentChat(chat: ChatSummary, now: number, isBusy: boolean): boolean {
  if (chat.pinned || isGoingOn(chat, isBusy)) return true;
  return now - (chat.lastMessageAt ?? chat.createdAt) < olderAfterDays * dayMs;
}

function isEmptyDirect({ settings, lastMessageAt }: ChatSummary): boolean {
  return settings.direct === true && lastMessageAt === undefined;
}
