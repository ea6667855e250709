import { useState } from 'preact/hooks';
import { isCallRecord } from '../../../../../../common/chats/call-lines.ts';
import { isExternalId } from '../../../../../../common/chats/external-ids.ts';
import { humanId } from '../../../../../../common/ids.ts';
import { CallItem } from '../../../../calls/transcript/call-item.tsx';
import { classes } from '../../../../controls/classes.ts';
import { fullTime, shortTime } from '../../../../controls/time-texts.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../../data/chats/chat-title.ts';
import { hiddenKeys } from '../../../../data/lines/hidden-keys.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { allAgentsById, authorName, peopleById } from '../../../../data/organisation.ts';
import { showMessage } from '../../../show-message.ts';
import { keptQuote } from './kept-quote.ts';
import './kept-line.css';

/** A status line that no group folds away. */
export function StandingLine({ message }: { message: Line }) {
  return isCallRecord(message) ? <CallItem message={message} /> : <KeptLine message={message} />;
}

function KeptLine({ message }: { message: Line }) {
  const [open, setOpen] = useState(false);
  const quote = keptQuote(message);
  if (!quote) return null;
  const { text, authorId, messageId, at = message.createdAt } = quote;
  const chat = chatsById.get(quote.conversationId ?? '');
  const isKnown = allAgentsById.value.has(authorId) || peopleById.value.has(authorId) || isExternalId(authorId);
  const long = isLongQuote(text);
  return (
    <figure class="kept-line">
      <figcaption>
        <b>{authorId === humanId ? 'You' : isKnown ? authorName(authorId) : 'Someone'} wrote</b>
        <time title={fullTime(at)}>{shortTime(at)}</time>
        {chat && messageId && (
          <button type="button" class="link touch-target" onClick={() => showMessage(chat.id, messageId)}>
            In {chatTitle(chat)}
          </button>
        )}
      </figcaption>
      <blockquote class={classes(long && !open && 'folded')}>
        {hiddenKeys({ kind: 'text', body: text }).masked}
      </blockquote>
      {long && (
        <button type="button" class="link touch-target" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Show less' : 'Show all'}
        </button>
      )}
    </figure>
  );
}

function isLongQuote(text: string): boolean {
  return text.length > 320 || text.split('\n').length > 4;
}
