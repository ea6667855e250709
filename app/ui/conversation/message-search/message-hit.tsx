import type { SearchHit } from '../../../../common/chats/method-answers.ts';
import { SearchMarks } from '../../controls/search-marks.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { showMessage } from '../show-message.ts';
import { hitSource, hitText } from './hit-texts.ts';
import './message-hit.css';

interface MessageHitProps {
  hit: SearchHit;
  query: string;
  /** The chat's name, among the hits of several chats. */
  place?: string;
}

export function MessageHit({ hit, query, place }: MessageHitProps) {
  const { message } = hit;

  function show(): void {
    showMessage(message.conversationId, message.id);
    // On a phone the details would cover the line.
    if (compactLayout.value) chatPanel.value = null;
  }

  return (
    <button type="button" class="message-hit list-row" onClick={show}>
      <b class="ellipsis">{hitSource(hit, place)}</b>
      <time>{shortTime(message.createdAt)}</time>
      <small>
        <SearchMarks text={hitText(hit, query)} query={query} />
      </small>
    </button>
  );
}
