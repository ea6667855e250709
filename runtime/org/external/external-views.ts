import { dropUndefined } from '../../../common/columns.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { summaryFor } from '../../visibility/summary-for.ts';

/** A line as an outside agent may see it: nothing of the run behind it. */
export function externalMessageView({ runId: _, meta: { status, modelHint }, ...line }: Message): Message {
  return { ...line, meta: dropUndefined({ status: status && { type: status.type, text: status.text }, modelHint }) };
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
