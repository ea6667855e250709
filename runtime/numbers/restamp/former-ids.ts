import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';

const namespace = 'former-chat-ids';

/** A line's id is made of its chat's, so only with the chat's former ids is a line that is sent again known again. */
export function formerChatIds(db: Database, chatId: string): string[] {
  return (new KvStore(db).get<string[]>(namespace, chatId) ?? []).map((id) => id.replaceAll('/', '.'));
}

/** After the ids have moved, and the keys here with them. The values stay, since they no longer look like ids. */
export function keepFormerChatIds(db: Database, moves: ReadonlyMap<string, string>): void {
  const kv = new KvStore(db);
  const chats = new Set(db.all<{ id: string }>('SELECT id FROM conversations').map(({ id }) => id));
  for (const [from, to] of moves) {
    if (!chats.has(to)) continue;
    const former = kv.get<string[]>(namespace, to) ?? [];
    kv.set(namespace, to, [...former, from.replaceAll('.', '/')], 0);
  }
}
