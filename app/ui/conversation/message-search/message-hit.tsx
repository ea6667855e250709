import type { SearchHit } from '../../../../common/chats/answers.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { SearchMarks } from '../../controls/search-marks.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import { hiddenKeys } from '../../data/lines/hidden-keys.ts';
import { isOwnLine } from '../../data/lines/line.ts';
import { linePreview } from '../../data/lines/line-preview.ts';
import { authorName } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { previewAroundMatch } from '../chat-list/around-match.ts';
import { showMessage } from '../show-message.ts';
import './message-hit.css';

interface MessageHitProps {
  hit: SearchHit;
  query: string;
  /** The chat's name, among the hits of several chats. */
  place?: string;
}

export function MessageHit({ hit: { message, snippet }, query, place }: MessageHitProps) {
  const author = isOwnLine(message) ? 'You' : authorName(message.authorId);

  function show(): void {
    showMessage(message.conversationId, message.id);
    // On a phone the details would cover the line.
    if (compactLayout.value) chatPanel.value = null;
  }

  return (
    <button type="button" class="message-hit list-row" onClick={show}>
      <b class="ellipsis">{author === place ? author : presentTexts([author, place]).join(' · ')}</b>
      <time>{shortTime(message.createdAt)}</time>
      <small dir="auto">
        <SearchMarks
          text={previewAroundMatch(
            linePreview(hiddenKeys({ ...message, body: snippet || message.body }).masked, 200),
            query,
          )}
          query={query}
        />
      </small>
    </button>
  );
}
