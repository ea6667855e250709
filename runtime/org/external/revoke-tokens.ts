import type { Services } from '../../server/services.ts';
import { guarded } from '../../storage/log/log.ts';
import { revokeTokenRows } from './external-token-store.ts';

/** Revokes the tokens of a chat's outside agents (all of them, or the named ones) and gives their number. */
export function revokeExternalTokens(s: Services, which: { conversationId: string; memberIds?: string[] }): number {
  const { conversationId, memberIds } = which;
  const holders = revokeTokenRows(s.db, conversationId, memberIds, s.clock.now());
  s.db.afterCommit(() => {
    for (const memberId of new Set(holders)) s.bus.emit('external.revoked', { memberId, conversationId });
  });
  return holders.length;
}

export function revokeOnChatRemoved(s: Services): () => void {
  return s.bus.on('conversation.removed', ({ id: conversationId }) => {
    const revoke = () => revokeExternalTokens(s, { conversationId });
    guarded(s.log, 'external agent tokens not revoked', revoke, { conversationId });
  });
}
