import { signal } from '@preact/signals';
import type { ChatSummary } from '../../../../common/records/conversation.ts';

type Dated = Pick<ChatSummary, 'id' | 'lastMessageAt' | 'updatedAt'>;

/** With the chat on screen, the page hears the lines of 200 chats. */
let maxRecent = 199;
const activeAt = new Map<string, number>();

/** The chats that were active last. It changes only when one enters or leaves. */
export const recentChatIds = signal<readonly string[]>([]);

/** For a phone whose replica brings the lines. */
export function hearOnlyOpenChat(): void {
  maxRecent = 0;
}

export function rankChats(chats: readonly Dated[]): void {
  activeAt.clear();
  for (const chat of chats.toSorted((a, b) => timeOf(b) - timeOf(a)).slice(0, maxRecent)) {
    activeAt.set(chat.id, timeOf(chat));
  }
  recentChatIds.value = [...activeAt.keys()];
}

export function rankChat(chat: Dated): void {
  const known = activeAt.has(chat.id);
  activeAt.set(chat.id, timeOf(chat));
  if (known) return;
  if (activeAt.size > maxRecent) {
    const [quietest] = [...activeAt].reduce((least, entry) => (entry[1] <= least[1] ? entry : least));
    activeAt.delete(quietest);
  }
  if (activeAt.has(chat.id)) recentChatIds.value = [...activeAt.keys()];
}

function timeOf({ lastMessageAt, updatedAt }: Dated): number {
  return lastMessageAt ?? updatedAt;
}
