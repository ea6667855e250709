import './message-body.css';
import { useRef } from 'preact/hooks';
import type { AppPart, MessagePart } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import { ErrorBoundary } from '../../../../../controls/error-boundary.tsx';
import { lazyView } from '../../../../../controls/lazy.tsx';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';
import { MarkdownView } from '../../../../../controls/markdown/markdown-view.tsx';
import { BlockSkeleton, SourceFallback } from '../../../../../controls/markdown/placeholders.tsx';
import { memo } from '../../../../../controls/memo.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { blockCode, messageParts } from './message-parts.ts';
import type { BlockPartProps, PartPlace } from './part-place.ts';

const LazyDiagram = lazyView(
  async () => (await import('../../../../../controls/markdown/diagram/diagram-view.tsx')).DiagramView,
  () => <BlockSkeleton label="diagram" />,
);
const LazyMiniApp = lazyView(
  async () => (await import('../../../../mini-apps/mini-app-frame.tsx')).MiniAppFrame,
  ({ attrs }) => <BlockSkeleton label={attrs.title ?? 'app'} />,
);
const ownNames = 'chart table steps timeline cards media file progress tabs form choice checklist timer upload review';

const pendingBlockLabels = new Map([
  ...ownNames.split(' ').map((type) => [type, type] as const),
  ['stats', 'numbers'],
  ['compare', 'comparison'],
  ['callout', 'note'],
  ['record', 'recorder'],
  ['approve', 'approval'],
  ['confirm', 'step'],
]);

/** Whoever shortens long ones leaves what asks in sight (`askInChat`, `makesTodo`): somebody waits for the answer. */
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

const PartView = memo(function PartView({ part, ...place }: PartPlace & { part: MessagePart }) {
  switch (part.kind) {
    case 'markdown':
      return <MarkdownView text={part.text} />;
    case 'code':
      return <CodeView code={part.text} lang={part.lang} />;
    case 'mermaid':
      return <LazyDiagram source={part.source} closed={part.closed || !place.streaming} />;
    case 'ui-pending':
      return <BlockSkeleton label={blockLabel(part.hint)} />;
    case 'ui':
      if (!part.result.ok) return <SourceFallback source={part.result.source ?? part.result.error} lang="ui" />;
      return <LoadedBlockPart {...part.result} index={part.index} {...place} />;
    case 'app':
      return <MiniAppPart part={part} {...place} />;
  }
});

/** A body has blocks only once their code has come. */
function LoadedBlockPart(props: BlockPartProps) {
  const BlockPart = blockCode.get()?.BlockPart;
  return BlockPart ? <BlockPart {...props} /> : null;
}

function MiniAppPart({
  part: { index, attrs, html, error },
  messageId,
  authorKind,
  streaming,
}: PartPlace & { part: AppPart }) {
  if (authorKind !== 'agent') return <CodeView code={html} lang="app" />;
  if (index < 0 || streaming) return <BlockSkeleton label={attrs.title ?? 'app'} />;
  if (error) return html ? <SourceFallback source={html} lang="app" /> : <p class="muted">Couldn't display</p>;
  return <LazyMiniApp messageId={messageId} index={index} attrs={attrs} html={html} />;
}

function blockLabel(type = ''): string {
  return pendingBlockLabels.get(type) ?? 'block';
}
