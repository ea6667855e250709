import { hasMember } from '../../../common/chats/members.ts';
import { toJson } from '../../../common/columns.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import type { Database } from '../../storage/database.ts';

/** Revokes the tokens of a chat's outside agents (all of them, or the named ones) and gives their number. */
export function revokeExternalTokens(
  services: Pick<Services, 'clock' | 'db' | 'bus'>,
  which: { conversationId: string; memberIds?: string[] },
): number {
  const { conversationId, memberIds } = which;
  const holders = revokeTokenRows(services.db, conversationId, memberIds, services.clock.now());
  services.db.afterCommit(() => {
    for (const memberId of new Set(holders)) services.bus.emit('external.revoked', { memberId, conversationId });
  });
  return holders.length;
}

/** The person may delete a chat, or take an outside agent out of it, on another PC than the one that holds its token. */
export function revokeOnRemovals(services: Pick<Services, 'clock' | 'log' | 'db' | 'bus'>): () => void {
  const revoke = (conversationId: string, memberIds?: string[]) =>
    guarded(
      services.log,
      'external agent tokens not revoked',
      () => revokeExternalTokens(services, { conversationId, memberIds }),
      { conversationId },
    );
  const stops = [
    services.bus.on('conversation.removed', ({ id }) => revoke(id)),
    services.bus.on('conversation.upserted', (chat) => {
      if (!cameFromElsewhere(chat)) return;
      const gone = tokenHolders(services.db, chat.id).filter((id) => !hasMember(chat.members, id));
      if (gone.length > 0) revoke(chat.id, gone);
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

const liveTokens = `kind = 'external-agent' AND revoked_at IS NULL AND json_valid(scope)
  AND scope ->> '$.conversationId' = :chat`;

function tokenHolders(db: Database, chat: string): string[] {
  return db.all(`SELECT device_id FROM tokens WHERE ${liveTokens}`, { chat }).map((row) => String(row.device_id));
}

/** Gives the member id of each token that was live. */
function revokeTokenRows(db: Database, chatId: string, memberIds: string[] | undefined, now: number): string[] {
  const rows = db.all(
    `UPDATE tokens SET revoked_at = :now
     WHERE ${liveTokens} AND (:members IS NULL OR device_id IN (SELECT value FROM json_each(:members)))
     RETURNING device_id`,
    { now, chat: chatId, members: memberIds ? toJson(memberIds) : null },
  );
  return rows.map((row) => String(row.device_id));
}
