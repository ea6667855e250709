import { effect } from '@preact/signals';
import { currentChatId } from '../data/chats/chat-store.ts';
import { recentChatIds } from '../data/chats/recent-chats.ts';
import { mayMissLines } from '../data/lines/lines-store.ts';
import { rpc } from '../foundation/link/rpc.ts';

/** Hears the lines of the chat on screen and of the most recent ones. */
export function followChatTopics(): void {
  let heard = new Set<string>();
  const topics = (ids: string[]) => ids.map((id) => `chat:${id}`);
  effect(() => {
    const wanted = new Set(recentChatIds.value);
    // The id on screen comes from the address, and one malformed topic would fail its whole batch.
    const shown = currentChatId.value;
    if (shown && /^[\w.:@-]{1,128}$/.test(shown)) wanted.add(shown);
    const dropped = [...heard].filter((id) => !wanted.has(id));
    rpc.unsubscribe(topics(dropped));
    rpc.subscribe(topics([...wanted].filter((id) => !heard.has(id))));
    heard = wanted;
    for (const id of dropped) mayMissLines(id);
  });
}
