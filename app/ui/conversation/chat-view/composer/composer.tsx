import { setReplyTo } from '../../../data/drafts/drafts.ts';
import { composerPrefill } from '../../../foundation/page-signals.ts';
import { ReplyQuote } from '../../reply-quote.tsx';
import './composer.css';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../controls/button.tsx';
import { chatPartner } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { draftOf, flushDraft, updateDraft } from '../../../data/drafts/drafts.ts';
import { authorName } from '../../../data/organisation.ts';
import { preferences } from '../../../data/settings.ts';
import { compactLayout } from '../../../foundation/platform.ts';
import { AttachmentNames } from '../attachment-names.tsx';
import { isSendKey } from './is-send-key.ts';
import { sendComposer } from './send-composer.ts';

export function Composer({ chat }: { chat: Chat }) {
  const field = useRef<HTMLTextAreaElement>(null);
  const draft = draftOf(chat.id);
  const label = composerPlaceholder(chat);

  useLayoutEffect(() => {
    if (!compactLayout.value && !chat.task) field.current?.focus();
  }, [chat.task]);
  useEffect(() => () => flushDraft(chat.id), [chat.id]);

  const prefill = composerPrefill.value;
  useEffect(() => {
    if (prefill?.conversationId !== chat.id) return;
    composerPrefill.value = null;
    const typed = draft.text.trim() && draft.text !== prefill.text ? `${draft.text}\n\n` : '';
    updateDraft(chat.id, { text: typed + prefill.text });
    field.current?.focus();
  }, [prefill]);

  function send(): void {
    sendComposer(chat);
    field.current?.focus();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (!isSendKey(event, preferences.value.enterSends && !compactLayout.value)) return;
    event.preventDefault();
    send();
  }

  return (
    <div class="composer">
      {draft.replyTo && (
        <ReplyQuote
          conversationId={chat.id}
          messageId={draft.replyTo}
          onCancel={() => setReplyTo(chat.id, undefined)}
        />
      )}
      <AttachmentNames attachments={draft.attachments} />
      <div class="composer-field" data-text={draft.text}>
        <textarea
          ref={field}
          rows={1}
          dir="auto"
          value={draft.text}
          placeholder={label}
          aria-label={label}
          onInput={(event) => updateDraft(chat.id, { text: event.currentTarget.value })}
          onKeyDown={onKeyDown}
        />
      </div>
      <IconButton
        class="send"
        icon="arrow-up"
        iconSize={17}
        label="Send"
        disabled={!hasContent(draft)}
        onClick={send}
      />
    </div>
  );
}

function composerPlaceholder(chat: Chat): string {
  if (chat.task) return 'Write in this task…';
  const partner = chatPartner(chat);
  return `Message ${partner ? authorName(partner.memberId) : chatTitle(chat)}`;
}
