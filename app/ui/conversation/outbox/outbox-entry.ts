import { type MessageLevel, storedLevel } from '../../../../common/chats/line-levels.ts';
import type { DictationMarks } from '../../../../common/dictation/marks.ts';
import { humanId } from '../../../../common/ids.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { Draft } from '../../data/drafts/draft.ts';
import type { Line } from '../../data/lines/line.ts';

/** A line on its way. It carries the draft as it was typed, to give it back after a refusal. */
export interface OutboxEntry extends Omit<Draft, 'secrets'> {
  /** The runtime stores the line under this same id, and only once. */
  id: string;
  conversationId: string;
  at: number;
  secrets?: string[];
  /** The trimmed text that is sent. */
  body: string;
  mentions: string[];
  /** The level of this send, which may differ from the draft's. */
  as: MessageLevel;
  /** It was taken back. Had it left with a link that then broke, it may have arrived, and is deleted there. */
  takenBack?: true;
  /** The marks of `body`; `marks` are those of `text`. */
  sentMarks?: DictationMarks;
}

/** What stands in the chat until the stored line takes its place. */
export function localLine(entry: OutboxEntry, pending?: Line['meta']['pending']): Line {
  const { id, conversationId, body, attachments, mentions, replyTo, at, as } = entry;
  return {
    id,
    conversationId,
    seq: 0,
    authorId: humanId,
    authorKind: 'human',
    kind: 'text',
    body,
    attachments,
    mentions,
    ...storedLevel(as),
    replyTo,
    state: 'sending',
    meta: { pending },
    createdAt: at,
  };
}

/** What is not sent: it is for the field, should the line come back. */
type Kept = 'text' | 'level' | 'marks' | 'takenBack';

export function sendParams(entry: Omit<OutboxEntry, Kept>) {
  const { id, conversationId, body, attachments, mentions, replyTo, as, at, ...rest } = entry;
  const { secrets, speech, sentMarks, pasted, choice, ...others } = rest;
  others satisfies NothingElse;
  const { priority, silent } = storedLevel(as);
  return {
    conversationId,
    clientId: id,
    body,
    mentions,
    priority,
    replyTo,
    silent: silent || undefined,
    attachments: attachments.length > 0 ? attachments : undefined,
    secrets: secrets?.length ? secrets : undefined,
    speech,
    marks: { ...sentMarks, pasted, waitedMs: Date.now() - at },
    ...choice,
  };
}
