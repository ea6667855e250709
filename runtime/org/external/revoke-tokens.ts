import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { revokeTokenRows } from './external-token-store.ts';

/** Revokes the tokens of a chat's outside agents (all of them, or the named ones) and gives their number. */
export function revokeExternalTokens(
  services: Services,
  which: { conversationId: string; memberIds?: string[] },
): number {
  const { conversationId, memberIds } = which;
  const holders = revokeTokenRows(services.db, conversationId, memberIds, services.clock.now());
  services.db.afterCommit(() => {
    for (const memberId of new Set(holders)) services.bus.emit('external.revoked', { memberId, conversationId });
  });
  return holders.length;
}

export function revokeOnChatRemoved(services: Services): () => void {
  return services.bus.on('conversation.removed', ({ id: conversationId }) => {
    const revoke = () => revokeExternalTokens(services, { conversationId });
    guarded(services.log, 'external agent tokens not revoked', revoke, { conversationId });
  });
}
