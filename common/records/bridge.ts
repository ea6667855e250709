import { dropUndefined, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';

/** A chat of the company linked to a chat of an outside messaging service. */
export interface Bridge {
  id: string;
  kind: string;
  conversationId: string;
  externalChatId: string;
  /** The vault entry that holds the bot's credential. */
  secretId: string;
  status: string;
  error?: string;
  /** The read position in the outside service. */
  cursor?: string;
  ownerUserId?: string;
  owner?: { name: string; linkedAt: number };
  createdAt: number;
  updatedAt: number;
}

export function bridgeFromRow(row: Row): Bridge {
  const updatedAt = Number(row.updated_at);
  const ownerUserId = textOrUndefined(row.owner_user_id) || undefined;
  const owner = {
    name: textOrUndefined(row.owner_name) || 'Telegram user',
    linkedAt: numberOrUndefined(row.owner_linked_at) ?? updatedAt,
  };
  return dropUndefined({
    id: String(row.id),
    kind: String(row.kind),
    conversationId: String(row.conversation_id),
    externalChatId: String(row.external_chat_id),
    secretId: String(row.secret_id),
    status: String(row.status),
    error: textOrUndefined(row.error) || undefined,
    cursor: textOrUndefined(row.cursor),
    ownerUserId,
    owner: ownerUserId ? owner : undefined,
    createdAt: Number(row.created_at),
    updatedAt,
  });
}
