import { toJson } from '../../../common/columns.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { Database } from '../../storage/database.ts';
import { cameFromElsewhere } from '../../sync/arrived.ts';
import { lapsedMembers } from './external-agent-auth.ts';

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

/** For chats that are removed, and for members that were removed on another PC: their connections to this one end too. */
export function revokeOnRemovals(services: Services): () => void {
  const { bus, log } = services;
  const revoke = (conversationId: string, memberIds?: () => string[]) =>
    guarded(
      log,
      'external agent tokens not revoked',
      () => revokeExternalTokens(services, { conversationId, memberIds: memberIds?.() }),
      { conversationId },
    );
  const stops = [
    bus.on('conversation.removed', ({ id }) => revoke(id)),
    bus.on('conversation.upserted', (chat) => {
      if (cameFromElsewhere(chat)) revoke(chat.id, () => lapsedMembers(services, chat.id));
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Gives the member id of each token that was live. */
function revokeTokenRows(db: Database, chatId: string, memberIds: string[] | undefined, now: number): string[] {
  const rows = db.all(
    `UPDATE tokens SET revoked_at = :now
     WHERE kind = 'external-agent' AND revoked_at IS NULL AND json_valid(scope) AND scope ->> '$.conversationId' = :chat
       AND (:members IS NULL OR device_id IN (SELECT value FROM json_each(:members)))
     RETURNING device_id`,
    { now, chat: chatId, members: memberIds ? toJson(memberIds) : null },
  );
  return rows.map((row) => String(row.device_id));
}
