import { tombstoneOf } from '../../../common/chats/line-rules.ts';
import { IconButton } from '../controls/button.tsx';
import type { Line } from '../data/lines/line.ts';
import { isOwnLine } from '../data/lines/line.ts';
import { linePreview, lineSummary } from '../data/lines/line-preview.ts';
import { findLine, historyComplete, linesOf } from '../data/lines/lines-store.ts';
import { authorName } from '../data/organisation.ts';
import { showMessage } from './show-message.ts';
import './reply-quote.css';

const quoteLength = 140;

interface ReplyQuoteProps {
  conversationId: string;
  messageId: string;
  /** What was asked there, where the line is an answer to it. */
  question?: string;
  /** Given in the composer. */
  onCancel?(): void;
}

export function ReplyQuote({ conversationId, messageId, question = '', onCancel }: ReplyQuoteProps) {
  const line = findLine(conversationId, messageId);
  const deleted =
    !line &&
    (historyComplete(conversationId) || linesOf(conversationId).some((note) => tombstoneOf(note) === messageId));
  const author = line && lineAuthorLabel(line);
  const replyingTo = line && isOwnLine(line) ? 'yourself' : (author ?? 'a message');
  return (
    <div class="reply-quote">
      <button
        type="button"
        class="touch-target"
        title="Show the quoted message"
        disabled={deleted}
        onClick={() => showMessage(conversationId, messageId)}
      >
        {(onCancel || author) && <b class="ellipsis">{onCancel ? `Replying to ${replyingTo}` : author}</b>}
        <span class="ellipsis">
          {line ? linePreview(question, quoteLength) || quoteOf(line) : deleted ? 'Deleted message' : 'Earlier message'}
        </span>
      </button>
      {onCancel && <IconButton icon="x" iconSize={14} size="small" label="Cancel reply" onClick={onCancel} />}
    </div>
  );
}

function quoteOf(line: Line): string {
  return lineSummary(line, quoteLength) || 'Message';
}

function lineAuthorLabel(line: Line): string {
  if (isOwnLine(line)) return 'You';
  return line.authorKind === 'system' ? 'System' : authorName(line.authorId);
}
