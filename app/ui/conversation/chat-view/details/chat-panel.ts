import type { Chat } from '../../../data/chats/chat-store.ts';
import { chatPanel } from '../../../foundation/page-signals.ts';
import { goTo } from '../../../foundation/routes/router.ts';

export function panelTitle({ task }: Chat): string {
  return task ? 'Task details' : 'Chat details';
}

export function openChatDetails(chatId: string): void {
  goTo.chat(chatId);
  chatPanel.value = 'details';
}

export function closeDetails(): void {
  chatPanel.value = null;
  document.querySelector<HTMLElement>('.chat-title')?.focus();
}
