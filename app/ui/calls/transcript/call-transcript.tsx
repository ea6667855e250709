import './call-transcript.css';
import type { CallLine, CallRecord } from '../../../../common/records/call.ts';
import { EmptyState } from '../../controls/empty-state.tsx';
import { timeOfDay } from '../../controls/time-texts.ts';
import { LazyMessageAttachments } from '../../conversation/attachments/lazy-attachments.ts';
import { MessageBody } from '../../conversation/chat-view/message-list/message-row/body/message-body.tsx';
import { findLine } from '../../data/lines/lines-store.ts';
import { summaryLines } from '../labels/call-record.ts';

export function CallTranscript({ record, chatId }: { record: CallRecord; chatId: string }) {
  const { summary, lines } = record;
  const facts = summaryLines(record);
  return (
    <div class="call-transcript">
      {summary?.text && <p>{summary.text}</p>}
      {facts.length > 0 && (
        <ul>
          {facts.map((fact) => (
            <li key={fact}>{fact}</li>
          ))}
        </ul>
      )}
      {lines.length === 0 && <EmptyState>Nothing said.</EmptyState>}
      <ol>
        {lines.map((line) => (
          <SpokenLine key={line.messageId || line.at} line={line} chatId={chatId} />
        ))}
      </ol>
    </div>
  );
}

/** As its message stands in the chat, or as the call noted it once that is deleted or out of reach. */
function SpokenLine({ line: { at, from, name, text, messageId }, chatId }: { line: CallLine; chatId: string }) {
  const message = findLine(chatId, messageId);
  return (
    <li class={from.startsWith('agent:') ? 'agent' : 'person'}>
      <b>{name}</b> <time>{timeOfDay(at)}</time>
      {message?.body ? <MessageBody message={message} /> : <p>{text}</p>}
      {message && message.attachments.length > 0 && (
        <LazyMessageAttachments attachments={message.attachments} line={message} />
      )}
    </li>
  );
}
