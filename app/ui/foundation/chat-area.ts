import { computed, signal } from '@preact/signals';
import { activeChatId } from './routes/router.ts';

/** The chats that show their own tabs. */
export const chatsWithArea = signal<readonly string[]>([]);

export const chatAreaOpen = computed(() => chatsWithArea.value.includes(activeChatId.value ?? ''));

export function showChatArea(chatId: string | null, open: boolean): void {
  const others = chatsWithArea.peek().filter((id) => id !== chatId);
  chatsWithArea.value = open && chatId ? [...others, chatId] : others;
}
