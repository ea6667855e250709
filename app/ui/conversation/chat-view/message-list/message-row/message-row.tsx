import { signal } from '@preact/signals';
import type { FunctionComponent } from 'preact';
import { useState } from 'preact/hooks';
import { humanId } from '../../../../../../common/ids.ts';
import type { Attachment, MessageKind } from '../../../../../../common/records/message.ts';
import { classes } from '../../../../controls/classes.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { lazyView } from '../../../../controls/lazy.tsx';
import { memo } from '../../../../controls/memo.ts';
import { hiddenKeys } from '../../../../data/lines/hidden-keys.ts';
import { isOwnLine, isSending, type Line } from '../../../../data/lines/line.ts';
import { linePreview } from '../../../../data/lines/line-preview.ts';
import { outgoing } from '../../../../data/lines/take-back.ts';
import { editDraftKey, readWidgetDraft } from '../../../../data/storage/widget-drafts.ts';
import { LazyTaskChip } from '../../../../tasks/chip/lazy-task-chip.ts';
import { LazyMessageAttachments, LazySecretChips } from '../../../attachments/lazy-attachments.ts';
import { ReplyQuote } from '../../../reply-quote.tsx';
import { MessageBody } from './body/message-body.tsx';
import { MessageAuthor } from './message-author.tsx';
import { MessageFoot, type RowFacts } from './message-foot.tsx';
import { MessageTools } from './tools/message-tools.tsx';
import { useMessageMenu } from './tools/use-message-menu.ts';
import './attachment-names.css';
import './message-row.css';

const LazyEditor = lazyView(
  async () => (await import('./tools/message-editor.tsx')).MessageEditor,
  ({ message }) => <MessageBody message={message} />,
);
const LazyKeysBar = lazyView(async () => (await import('./tools/hidden-keys-bar.tsx')).HiddenKeysBar);
const LazyFailureLine = lazyView(async () => (await import('./failure-line.tsx')).FailureLine);
const LazyStandingLine = lazyView(async () => (await import('../status/standing-line.tsx')).StandingLine);

type View = FunctionComponent<{ message: Line }>;

/** Of those that aren't shown as somebody's words. */
const views: Record<Exclude<MessageKind, 'text' | 'answer'>, View> = {
  status: LazyStandingLine,
  task: ({ message: { taskId, body } }) =>
    taskId ? <LazyTaskChip card id={taskId} text={body} /> : linePreview(body, 160),
};

export const MessageRow = memo(function MessageRow(facts: RowFacts) {
  const { message } = facts;
  if (isSending(message)) return <PendingLine message={message} />;
  const View = (views as Partial<Record<MessageKind, View>>)[message.kind];
  if (!View) return <WrittenLine {...facts} />;
  return (
    <div data-message-id={message.id} tabIndex={-1}>
      <View message={message} />
    </div>
  );
});

export function rowClass(line: Pick<Line, 'authorId' | 'authorKind'>): string {
  return `message ${line.authorKind !== 'human' ? 'agent' : line.authorId === humanId ? 'human' : 'person'}`;
}

/** Whether the editor of a line was opened or closed since the page came: its row may be made anew while a change is saved. */
const editors = signal<Readonly<Record<string, boolean>>>({});

function WrittenLine(facts: RowFacts) {
  const { message } = facts;
  const { id, conversationId, authorId, state, body, replyTo, taskId, attachments, meta } = message;
  const [hasDraft] = useState(() => isOwnLine(message) && readWidgetDraft(editDraftKey(id)) !== undefined);
  const editing = editors.value[id] ?? hasDraft;
  const [keysShown, setKeysShown] = useState(false);
  const menu = useMessageMenu(message, () => setEditing(true));
  const keys = hiddenKeys(message);

  function setEditing(isOpen: boolean): void {
    editors.value = { ...editors.value, [id]: isOpen };
  }

  function endEditing(): void {
    setEditing(false);
    menu.row.current?.focus({ preventScroll: true });
  }

  return (
    <article
      ref={menu.row}
      class={rowClass(message)}
      data-message-id={id}
      tabIndex={-1}
      aria-busy={state === 'streaming'}
      {...(!editing && menu.handlers)}
    >
      {!isOwnLine(message) && (
        <MessageAuthor authorId={authorId} partId={taskId === conversationId ? undefined : taskId} />
      )}
      <div class="message-content">
        {replyTo && (
          <ReplyQuote conversationId={conversationId} messageId={replyTo} question={message.meta.answer?.question} />
        )}
        {editing && <LazyEditor message={message} onDone={endEditing} />}
        {!editing && body && <MessageBody message={keysShown ? message : { ...message, body: keys.masked }} />}
        {!editing && keys.count > 0 && (
          <LazyKeysBar message={message} count={keys.count} shown={keysShown} onShow={setKeysShown} />
        )}
        {attachments.length > 0 && <LazyMessageAttachments attachments={attachments} line={message} />}
        {meta.secrets && <LazySecretChips ids={meta.secrets} />}
      </div>
      {(state === 'failed' || state === 'stopped') && <LazyFailureLine message={message} />}
      <MessageFoot {...facts} tools={!editing && <MessageTools message={message} onMenu={menu.open} />} />
    </article>
  );
}

/** A line that is still in the outbox. It has the shape of the row that takes its place. */
function PendingLine({ message }: { message: Line }) {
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

function AttachmentNames({ attachments }: { attachments: readonly Attachment[] }) {
  if (attachments.length === 0) return null;
  return (
    <ul class="attachment-names">
      {attachments.map(({ fileId, name }) => (
        <li key={fileId + name}>
          <Icon name="paperclip" size={14} />
          <span class="ellipsis">{name}</span>
        </li>
      ))}
    </ul>
  );
}
