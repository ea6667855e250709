// What the list of chats goes by. Whatever sorts, folds or archives chats by itself asks here, so that page and runtime agree.
import type { ChatSummary } from '../records/conversation.ts';
import { dayMs } from '../time/durations.ts';
import { chatKind } from './chat-kind.ts';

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
  return Number(isEmptyDirect(a)) - Number(isEmptyDirect(b)) || lastActivity(b) - lastActivity(a);
}

export function lastActivity({ lastMessageAt, createdAt }: Pick<ChatSummary, 'lastMessageAt' | 'createdAt'>): number {
  return lastMessageAt ?? createdAt;
}

/** `isBusy`: an agent works there. */
export function isRecentChat(chat: ChatSummary, now: number, isBusy: boolean): boolean {
  if (chat.pinned || isGoingOn(chat, isBusy)) return true;
  return now - lastActivity(chat) < olderAfterDays * dayMs;
}

/** Somebody works in the chat or waits there, so nothing folds it away. */
export function isGoingOn({ unread, openTasks }: ChatSummary, isBusy: boolean): boolean {
  return unread > 0 || openTasks > 0 || isBusy;
}

function isEmptyDirect({ settings, lastMessageAt }: ChatSummary): boolean {
  return settings.direct === true && lastMessageAt === undefined;
}
