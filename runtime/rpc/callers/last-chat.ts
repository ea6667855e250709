import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { KvStore } from '../../storage/kv-store.ts';

/** The chat that the app opens with. */
export function lastChatId(kv: KvStore): string | undefined {
  return kv.get<string>('ui', 'lastConversationId');
}

/** Only the owner's own steps count, not those of agents or colleagues. */
export function rememberLastChat({ scope, services: { kv, clock, log } }: RpcContext, chatId: string): void {
  if (!isOwnWindowOrDevice(scope)) return;
  guarded(log, 'could not store the last conversation', () => {
    if (lastChatId(kv) !== chatId) kv.set('ui', 'lastConversationId', chatId, clock.now());
  });
}
