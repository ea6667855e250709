import { orNull } from '../../../common/columns.ts';
import { type Bridge, bridgeFromRow } from '../../../common/records/bridge.ts';
import type { Database } from '../../storage/database.ts';

export class BridgeStore {
  constructor(private readonly db: Database) {}

  list(conversationId?: string): Bridge[] {
    const sql = 'SELECT * FROM bridges WHERE :chat IS NULL OR conversation_id = :chat ORDER BY created_at, id';
    return this.db.all(sql, { chat: orNull(conversationId) }).map(bridgeFromRow);
  }

  get(id: string): Bridge | undefined {
    const row = this.db.get('SELECT * FROM bridges WHERE id = ?', [id]);
    return row && bridgeFromRow(row);
  }

  insert(bridge: Omit<Bridge, 'owner' | 'ownerUserId'>): void {
    this.db.run(
      `INSERT INTO bridges
         (id, kind, conversation_id, secret_id, external_chat_id, cursor, status, error, created_at, updated_at)
       VALUES (:id, :kind, :conversationId, :secretId, :externalChatId, :cursor, :status, :error, :createdAt, :updatedAt)`,
      { ...bridge, cursor: orNull(bridge.cursor), error: orNull(bridge.error) },
    );
  }

  /** Gives the bridge only when status or error changed. */
  setStatus(id: string, status: string, error: string | undefined, at: number): Bridge | undefined {
    const { changes } = this.db.run(
      `UPDATE bridges SET status = :status, error = :error, updated_at = :at
       WHERE id = :id AND (status <> :status OR COALESCE(error, '') <> COALESCE(:error, ''))`,
      { id, status, error: orNull(error), at },
    );
    return changes > 0 ? this.get(id) : undefined;
  }

  /** The bridges of one bot share one read position. */
  setCursor(ids: readonly string[], cursor: string): void {
    this.db.tx(() => {
      for (const id of ids) this.db.run('UPDATE bridges SET cursor = ? WHERE id = ?', [cursor, id]);
    });
  }

  /** The vault entry with the bot's token. */
  setSecret(ids: Iterable<string>, secretId: string): void {
    this.db.tx(() => {
      for (const id of ids) this.db.run('UPDATE bridges SET secret_id = ? WHERE id = ?', [secretId, id]);
    });
  }

  setExternalChatId(id: string, externalChatId: string, at: number): void {
    this.db.run('UPDATE bridges SET external_chat_id = ?, updated_at = ? WHERE id = ?', [externalChatId, at, id]);
  }

  setOwner(
    id: string,
    owner: { userId: string; name: string; linkedAt: number } | undefined,
    at: number,
  ): Bridge | undefined {
    this.db.run(
      'UPDATE bridges SET owner_user_id = ?, owner_name = ?, owner_linked_at = ?, updated_at = ? WHERE id = ?',
      [orNull(owner?.userId), orNull(owner?.name), orNull(owner?.linkedAt), at, id],
    );
    return this.get(id);
  }

  remove(id: string): void {
    this.db.run('DELETE FROM bridges WHERE id = ?', [id]);
  }
}
