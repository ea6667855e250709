import './message-body.css';
import { useRef } from 'preact/hooks';
import type { MessagePart } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { ErrorBoundary } from '../../../../../controls/error-boundary.tsx';
import type { Line } from '../../../../../data/lines/line.ts';
import { messageParts } from './message-parts.ts';
import { PartView } from './part-view.tsx';

export function MessageBody({ message }: { message: Line }) {
  const parts = useRef<MessagePart[]>([]);
  parts.current = messageParts(message, parts.current);
  const { id: messageId, conversationId, seq, authorKind, state } = message;
  const place = { messageId, conversationId, seq, authorKind, streaming: state === 'streaming' };
  return (
    <div class="message-body" data-author={message.authorId} data-pc={message.meta.pc}>
      {parts.current.map((part, index) => (
        <ErrorBoundary key={index}>
          <PartView part={part} {...place} />
        </ErrorBoundary>
      ))}
    </div>
  );
}
