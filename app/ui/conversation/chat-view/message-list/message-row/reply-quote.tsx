import { tombstoneOf } from '../../../../../../common/chats/line-rules.ts';
import { isOwnLine } from '../../../../data/lines/line.ts';
import { lineSummary } from '../../../../data/lines/line-preview.ts';
import { findLine, historyComplete, linesOf } from '../../../../data/lines/lines-store.ts';
import { authorName } from '../../../../data/organisation.ts';

const quoteLength = 140;

export function ReplyQuote({ conversationId, messageId }: { conversationId: string; messageId: string }) {
  const line = findLine(conversationId, messageId);
  if (!line) {
    const deleted =
      historyComplete(conversationId) || linesOf(conversationId).some((note) => tombstoneOf(note) === messageId);
    return <p class="reply-quote">{deleted ? 'Deleted message' : 'Earlier message'}</p>;
  }
  return (
    <p class="reply-quote ellipsis">
      <b>{isOwnLine(line) ? 'You' : authorName(line.authorId)}</b>
      {lineSummary(line, quoteLength) || 'Message'}
    </p>
  );
}
