import { draftLineId } from '../../../../../common/chats/draft-line.ts';
import type { MessageLevel } from '../../../../../common/chats/line-levels.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { marksOfSent } from '../../../data/dictation/move-marks.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { clearAndSaveDraft, draftIdOf, draftOf } from '../../../data/drafts/drafts.ts';
import { queueMessage } from '../../outbox/message-outbox.ts';
import { mentionedAgents } from './addressees.ts';

interface SendOptions {
  /** What is sent, when it is only a part of the text. */
  body?: string;
  /** The level of this send; else the draft's. */
  as?: MessageLevel;
}

/** Moves the chat's draft into the outbox, where it is safe before the draft is emptied. True once it is stored. */
export async function sendComposer(chat: Chat, options: SendOptions = {}): Promise<boolean> {
  const draft = draftOf(chat.id);
  if (!hasContent(draft)) return false;
  const { as = draft.level } = options;
  const body = (options.body ?? draft.text).trim();
  const stored = queueMessage({
    ...draft,
    id: draftLineId(draftIdOf(chat.id), { text: body, attachments: draft.attachments }),
    conversationId: chat.id,
    at: Date.now(),
    body,
    mentions: mentionedAgents(body, chat),
    as,
    sentMarks: marksOfSent(draft.text, draft.marks, body),
  });
  clearAndSaveDraft(chat.id);
  return stored;
}
