import { dropUndefined, intToBool, jsonObject, numberOrUndefined, type Row, textOrUndefined } from '../columns.ts';

export interface ChatSettings {
  [key: string]: unknown;
}

export interface Conversation {
  id: string;
  title: string;
  titleNamed: boolean;
  spaceId?: string;
  createdBy: string;
  pinned: boolean;
  settings: ChatSettings;
  lastMessageAt?: number;
  lastSeq: number;
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
}

export type MemberKind = 'human' | 'agent' | 'external';

export interface Member {
  conversationId: string;
  memberId: string;
  kind: MemberKind;
  role: 'member' | 'lead';
  readSeq: number;
  joinedAt: number;
  leftAt?: number;
}

export function conversationFromRow(row: Row): Conversation {
  return dropUndefined({
    id: String(row.id),
    title: String(row.title),
    titleNamed: intToBool(row.title_named),
    spaceId: textOrUndefined(row.space_id),
    createdBy: String(row.created_by),
    pinned: intToBool(row.pinned),
    settings: jsonObject<ChatSettings>(row.settings) ?? {},
    lastMessageAt: numberOrUndefined(row.last_message_at),
    lastSeq: Number(row.last_seq ?? 0),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
    archivedAt: numberOrUndefined(row.archived_at),
  });
}

export function memberFromRow(row: Row): Member {
  return dropUndefined({
    conversationId: String(row.conversation_id),
    memberId: String(row.member_id),
    kind: row.kind as MemberKind,
    role: row.role as Member['role'],
    readSeq: Number(row.read_seq ?? 0),
    joinedAt: Number(row.joined_at),
    leftAt: numberOrUndefined(row.left_at),
  });
}
