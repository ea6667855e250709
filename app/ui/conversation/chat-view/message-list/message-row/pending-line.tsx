import { classes } from '../../../../controls/classes.ts';
import { hiddenKeys } from '../../../../data/lines/hidden-keys.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { outgoing } from '../../../../data/lines/take-back.ts';
import { ReplyQuote } from '../../../reply-quote.tsx';
import { AttachmentNames } from '../../attachment-names.tsx';
import { MessageFoot } from './message-foot.tsx';

/** A line that is still in the outbox. It has the shape of the row that takes its place. */
export function PendingLine({ message }: { message: Line }) {
  const { id, conversationId, body, replyTo, attachments, meta } = message;
  const transcribing = meta.pending === 'transcribing';
  return (
    <article
      class={classes('message human', meta.pending ?? 'sending')}
      data-message-id={id}
      tabIndex={-1}
      aria-busy="true"
    >
      <div class="message-content">
        {replyTo && <ReplyQuote conversationId={conversationId} messageId={replyTo} />}
        {body && <p class="pending-text">{hiddenKeys(message).masked}</p>}
        <AttachmentNames attachments={attachments} />
        {transcribing && <small>Transcribing…</small>}
      </div>
      <MessageFoot
        message={message}
        tools={
          meta.pending === 'waiting' && (
            <button type="button" class="touch-target" onClick={() => outgoing.takeBack?.(id)}>
              Take back
            </button>
          )
        }
      />
    </article>
  );
}
