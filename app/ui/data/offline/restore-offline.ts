import { batch } from '@preact/signals';
import { rpc } from '../../foundation/link/rpc.ts';
import { maxKeptChats, seedLines } from '../lines/lines-store.ts';
import { applyOfflineSnapshot } from './offline-snapshot.ts';
import { offlineStore } from './offline-store.ts';

/** Shows the last visit's data until the first live load replaces it. */
export async function restoreOffline(): Promise<void> {
  const [snapshot, chats] = await Promise.all([
    offlineStore.readApp().catch(() => undefined),
    offlineStore.readChats().catch(() => []),
  ]);
  if (rpc.refused.peek() === 4403) return;
  const kept = chats.filter(({ list }) => list.length > 0).slice(0, maxKeptChats);
  const surplus = chats.filter((chat) => !kept.includes(chat)).map((chat) => ({ ...chat, list: [] }));
  if (surplus.length > 0) offlineStore.write(surplus).catch(() => {});
  batch(() => {
    for (const { chatId, list } of kept.toReversed()) seedLines(chatId, list);
    if (snapshot) applyOfflineSnapshot(snapshot);
  });
}
