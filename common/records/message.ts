import {
  dropUndefined,
  intToBool,
  jsonList,
  jsonObject,
  numberOrUndefined,
  type Row,
  textOrUndefined,
} from '../columns.ts';

export type AuthorKind = 'human' | 'agent' | 'system' | 'external';
export type MessageKind = 'text' | 'status' | 'answer';
export type MessageState = 'final' | 'streaming' | 'failed' | 'stopped';
export type MessagePriority = 'normal' | 'important';

export interface Attachment {
  fileId: string;
  name: string;
  mime: string;
  size: number;
  durationMs?: number;
}

export interface MessageMeta {
  [key: string]: unknown;
}

export interface Message {
  id: string;
  conversationId: string;
  seq: number;
  authorId: string;
  authorKind: AuthorKind;
  kind: MessageKind;
  body: string;
  attachments: Attachment[];
  mentions: string[];
  priority: MessagePriority;
  state: MessageState;
  silent: boolean;
  meta: MessageMeta;
  createdAt: number;
  replyTo?: string;
  runId?: string;
  taskId?: string;
  editedAt?: number;
}

export function messageFromRow(row: Row): Message {
  return dropUndefined({
    id: String(row.id),
    conversationId: String(row.conversation_id),
    seq: Number(row.seq ?? 0),
    authorId: String(row.author_id),
    authorKind: row.author_kind as AuthorKind,
    kind: row.kind as MessageKind,
    body: String(row.body),
    attachments: jsonList<Attachment>(row.attachments),
    mentions: jsonList<string>(row.mentions),
    priority: row.priority as MessagePriority,
    state: row.state as MessageState,
    silent: intToBool(row.silent),
    meta: jsonObject<MessageMeta>(row.meta) ?? {},
    createdAt: Number(row.created_at),
    replyTo: textOrUndefined(row.reply_to) || undefined,
    runId: textOrUndefined(row.run_id) || undefined,
    taskId: textOrUndefined(row.task_id) || undefined,
    editedAt: numberOrUndefined(row.edited_at),
  });
}
