import { ReplyQuote } from '../../../reply-quote.tsx';
import './message-row.css';
import { isExternalAgentId } from '../../../../../../common/chats/external-ids.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { classes } from '../../../../controls/classes.ts';
import { memo } from '../../../../controls/memo.ts';
import { Tag } from '../../../../controls/tag.tsx';
import { isOwnLine, isSending, type Line } from '../../../../data/lines/line.ts';
import { authorName } from '../../../../data/organisation.ts';
import { AttachmentNames } from '../../attachment-names.tsx';
import { MessageBody } from './body/message-body.tsx';
import { FailureLine } from './failure-line.tsx';
import { MessageActions } from './message-actions.tsx';

export const MessageRow = memo(function MessageRow({ message }: { message: Line }) {
  const { id, authorId, authorKind, state, priority, body, replyTo } = message;
  const own = isOwnLine(message);
  const owner = own ? 'human' : authorKind === 'human' ? 'person' : 'agent';
  const pending = isSending(message) && (message.meta.pending ?? 'sending');
  return (
    <article
      class={classes('message', owner, priority === 'important' && 'important', pending)}
      data-message-id={id}
      aria-busy={Boolean(pending) || state === 'streaming'}
    >
      {!own && <Author authorId={authorId} />}
      <div class="message-content">
        {replyTo && <ReplyQuote conversationId={message.conversationId} messageId={replyTo} />}
        {body &&
          (pending ? (
            <p class="pending-text" dir="auto">
              {body}
            </p>
          ) : (
            <MessageBody message={message} />
          ))}
        <AttachmentNames attachments={message.attachments} />
      </div>
      {(state === 'failed' || state === 'stopped') && <FailureLine message={message} />}
      <MessageActions message={message} />
    </article>
  );
});

function Author({ authorId }: { authorId: string }) {
  return (
    <header>
      <AgentAvatar agentId={authorId} size={26} />
      <b class="ellipsis">{authorName(authorId)}</b>
      {isExternalAgentId(authorId) && <Tag>External agent</Tag>}
    </header>
  );
}
