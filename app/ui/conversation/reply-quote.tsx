import { tombstoneOf } from '../../../common/chats/line-rules.ts';
import { IconButton } from '../controls/button.tsx';
import { lazyView } from '../controls/lazy.tsx';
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

const LazyFarLine = lazyView(
  async () => (await import('../data/lines/use-line.ts')).FarLine,
  ({ show }) => show(),
);

export function ReplyQuote(props: ReplyQuoteProps) {
  const { conversationId, messageId } = props;
  const line = findLine(conversationId, messageId);
  const isDeleted =
    historyComplete(conversationId) || linesOf(conversationId).some((note) => tombstoneOf(note) === messageId);
  const show = (found?: Line | null) => <Quote {...props} line={found} />;
  return line || isDeleted ? (
    show(line ?? null)
  ) : (
    <LazyFarLine chatId={conversationId} lineId={messageId} show={show} />
  );
}

/** `line`: null when it was deleted, and nothing while it is read. */
function Quote({ conversationId, messageId, question = '', onCancel, line }: ReplyQuoteProps & { line?: Line | null }) {
  const author =
    line && (isOwnLine(line) ? 'You' : line.authorKind === 'system' ? 'System' : authorName(line.authorId));
  const replyingTo = line && isOwnLine(line) ? 'yourself' : (author ?? 'a message');
  return (
    <div class="reply-quote">
      <button
        type="button"
        class="touch-target"
        title="Show the quoted message"
        disabled={line === null}
        onClick={() => showMessage(conversationId, messageId)}
      >
        {(onCancel || line !== null) && <b class="ellipsis">{onCancel ? `Replying to ${replyingTo}` : author}</b>}
        <span class="ellipsis">
          {line
            ? linePreview(question, quoteLength) || lineSummary(line, quoteLength) || 'Message'
            : line === null
              ? 'Deleted message'
              : 'Earlier message'}
        </span>
      </button>
      {onCancel && <IconButton icon="x" iconSize={14} size="small" label="Cancel reply" onClick={onCancel} />}
    </div>
  );
}
