import { toJson } from '../../../common/columns.ts';
import type { Database } from '../../storage/database.ts';

/** Gives the member id of each token that was live. */
export function revokeTokenRows(db: Database, chatId: string, memberIds: string[] | undefined, now: number): string[] {
  const rows = db.all(
    `UPDATE tokens SET revoked_at = :now
     WHERE kind = 'external-agent' AND revoked_at IS NULL AND json_valid(scope) AND scope ->> '$.conversationId' = :chat
       AND (:members IS NULL OR device_id IN (SELECT value FROM json_each(:members)))
     RETURNING device_id`,
    { now, chat: chatId, members: memberIds ? toJson(memberIds) : null },
  );
  return rows.map((row) => String(row.device_id));
}
