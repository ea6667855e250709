import { dropUndefined, eachField } from '../../../common/columns.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { summaryFor } from '../../visibility/summary-for.ts';

/** A line as an outside agent may see it: nothing of the run behind it. */
export function externalMessageView({
  id,
  conversationId,
  seq,
  authorId,
  authorKind,
  kind,
  ...line
}: Message): Message {
  const { body, attachments, mentions, priority, replyTo, taskId, state, silent, createdAt, editedAt, meta } = line;
  const { status, modelHint } = meta;
  return eachField({
    id,
    conversationId,
    seq,
    authorId,
    authorKind,
    kind,
    body,
    attachments,
    mentions,
    priority,
    replyTo,
    runId: undefined,
    taskId,
    state,
    silent,
    meta: dropUndefined({ status: status && { type: status.type, text: status.text }, modelHint }),
    createdAt,
    editedAt,
  });
}

/** Who is in the chat and what it is called, without anything that is the owner's alone. */
export function externalChatSummary(chat: ChatSummary): ChatSummary {
  const { members, last } = chat;
  return summaryFor('outsider', chat, {
    settings: {},
    pinned: false,
    unread: 0,
    members: members.map((member) => ({ ...member, readSeq: 0 })),
    last: last && last.state !== 'streaming' ? externalMessageView(last) : undefined,
  });
}
