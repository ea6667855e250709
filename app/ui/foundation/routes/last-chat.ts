import { effect } from '@preact/signals';
import { chatsById } from '../../data/chats/chat-store.ts';
import { readLocal, writeLocal } from '../../data/storage/local-store.ts';
import { compactLayout } from '../platform.ts';
import { activeChatId, navigate } from './router.ts';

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
