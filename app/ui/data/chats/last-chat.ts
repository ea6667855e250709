import { effect } from '@preact/signals';
import { compactLayout } from '../../foundation/layout.ts';
import { activeChatId, navigate } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { chatsById } from './chat-store.ts';

const key = 'ot.lastChat';

export function rememberLastChat(): void {
  effect(() => {
    if (activeChatId.value) writeLocal(key, activeChatId.value);
  });
}

/** On a phone, and without a last chat, the list. */
export function openLastChat(options?: { replace: boolean }): void {
  const id = readLocal(key);
  const known = id && chatsById.has(id) && !compactLayout.value;
  navigate(known ? { view: 'chat', id } : { view: 'chats' }, options);
}
