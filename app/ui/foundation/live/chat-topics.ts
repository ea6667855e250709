import { effect } from '@preact/signals';
import { type Chat, chatList, currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../link/rpc.ts';

const maxChatTopics = 200;

/** Hears the lines of the chat on screen and of the most recent ones. */
export function followChatTopics(): void {
  let heard = new Set<string>();
  effect(() => {
    const wanted = wantedTopics(currentChatId.value, chatList.value);
    rpc.unsubscribe([...heard].filter((topic) => !wanted.has(topic)));
    rpc.subscribe([...wanted].filter((topic) => !heard.has(topic)));
    heard = wanted;
  });
}

function wantedTopics(currentId: string | null, chats: readonly Chat[]): Set<string> {
  const activeAt = (chat: Chat) => chat.lastMessageAt ?? chat.updatedAt;
  const recent = chats.toSorted((a, b) => activeAt(b) - activeAt(a)).map(({ id }) => id);
  // The id on screen comes from the address, and one malformed topic would fail its whole batch.
  const ids = new Set(currentId && /^[\w.:@-]{1,128}$/.test(currentId) ? [currentId, ...recent] : recent);
  return new Set([...ids].slice(0, maxChatTopics).map((id) => `chat:${id}`));
}
