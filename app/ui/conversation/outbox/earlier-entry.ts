import { messageLevel } from '../../../../common/chats/line-levels.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { OutboxEntry } from './outbox-entry.ts';

/** A waiting line in its earlier form: as it was to be sent, and the composer as it stood. */
export interface EarlierEntry extends Pick<OutboxEntry, 'id' | 'conversationId' | 'at'> {
  params: Partial<Pick<OutboxEntry, 'body' | 'attachments' | 'mentions' | 'speech' | 'marks'>> &
    Partial<Pick<Message, 'priority' | 'silent'>>;
  draft: Partial<Pick<OutboxEntry, 'text' | 'secrets' | 'level' | 'replyTo' | 'marks'>>;
}

export function fromEarlier({ params, draft, ...head }: EarlierEntry): OutboxEntry {
  const { body = '', attachments = [], mentions = [], speech, marks: sentMarks, silent, priority } = params;
  const { text = body, secrets, level = 'normal', replyTo, marks } = draft;
  const as = messageLevel({ silent, priority });
  return { ...head, text, secrets, level, replyTo, marks, body, attachments, mentions, speech, sentMarks, as };
}
