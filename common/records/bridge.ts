import { type BridgeKind, bridgeName } from '../bridges/bridge-kinds.ts';
import { eachField, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';

/** A chat of the company linked to a chat of an outside messaging service. */
export interface Bridge {
  id: string;
  kind: BridgeKind;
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

/** A bridge as pages and agents see it: without credential, read position and the owner's id over there. */
export type BridgeView = Omit<Bridge, 'secretId' | 'cursor' | 'ownerUserId'>;

/** The code by which the person proves over there who they are. */
export interface BridgeLinkCode {
  bridgeId: string;
  code: string;
  expiresAt: number;
}

export function bridgeView({ secretId: _, cursor: __, ownerUserId: ___, ...view }: Bridge): BridgeView {
  return view;
}

export function bridgeFromRow(row: Row): Bridge {
  const kind = row.kind as BridgeKind;
  const updatedAt = Number(row.updated_at);
  const ownerUserId = textOrUndefined(row.owner_user_id) || undefined;
  const owner = {
    name: textOrUndefined(row.owner_name) || `${bridgeName(kind)} user`,
    linkedAt: numberOrUndefined(row.owner_linked_at) ?? updatedAt,
  };
  return eachField({
    id: String(row.id),
    kind,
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
