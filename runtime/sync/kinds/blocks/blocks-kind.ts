import { blockStateNamespace } from '../../../org/chats/stores/chat-dependents.ts';
import type { Services } from '../../../services.ts';
import { emitArrived } from '../../../storage/arrived.ts';
import type { RecordKind } from '../sync-kind.ts';

/** What the blocks of lines have stored, such as the data of a mini-app, or that a question was answered. */
export function blocksKind({ kv, chats, bus }: Pick<Services, 'kv' | 'chats' | 'bus'>): RecordKind {
  const has = (key: string) => kv.has(blockStateNamespace, key);
  return {
    name: 'blocks',
    keys: () => kv.list(blockStateNamespace).map(({ key }) => key),
    has,
    read: (key) => (has(key) ? { state: kv.get(blockStateNamespace, key) ?? null } : undefined),
    write: (key, { state }, { at }) => {
      // The other PC had yet to hear that the line is gone, and nobody would ever delete this.
      if (chats.message(key.slice(0, key.indexOf(':')))) kv.set(blockStateNamespace, key, state ?? null, at);
      return undefined;
    },
    drop: (key) => void kv.delete(blockStateNamespace, key),
    emit(key) {
      const [messageId = '', blockIndex] = key.split(':');
      emitArrived({ bus }, 'block.state', { messageId, blockIndex: Number(blockIndex) });
    },
  };
}
