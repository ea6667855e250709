import { useLayoutEffect, useState } from 'preact/hooks';
import type { UiBlock } from '../../../../../../../common/blocks/block.ts';
import { isAskBlock } from '../../../../../../../common/blocks/catalog/block-catalog.ts';
import type { AppPart, MessagePart } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import type { AuthorKind } from '../../../../../../../common/records/message.ts';
import { lazyView } from '../../../../../controls/lazy.tsx';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';
import { MarkdownView } from '../../../../../controls/markdown/markdown-view.tsx';
import { BlockSkeleton, SourceFallback } from '../../../../../controls/markdown/placeholders.tsx';
import { memo } from '../../../../../controls/memo.ts';
import { blockLabel } from './block-labels.ts';
import { isSuperseded, noteBlock } from './latest-blocks.ts';

const LazyDiagram = lazyView(
  async () => (await import('../../../../../controls/markdown/diagram/diagram-view.tsx')).DiagramView,
  () => <BlockSkeleton label="diagram" />,
);
const LazyBlock = lazyView(
  async () => (await import('../../../../blocks/block-view.tsx')).BlockView,
  ({ block }) => <BlockSkeleton label={blockLabel(block.type)} />,
);
const LazyMiniApp = lazyView(
  async () => (await import('../../../../mini-apps/mini-app-frame.tsx')).MiniAppFrame,
  ({ attrs }) => <BlockSkeleton label={attrs.title ?? 'app'} />,
);

/** The facts of its message that a part depends on: the text that grows below it is not among them. */
interface PartPlace {
  messageId: string;
  conversationId: string;
  seq: number;
  authorKind: AuthorKind;
  streaming: boolean;
}

export const PartView = memo(function PartView({ part, ...place }: PartPlace & { part: MessagePart }) {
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
      return <BlockPart block={part.result.block} index={part.index} {...place} />;
    case 'app':
      return <MiniAppPart part={part} {...place} />;
  }
});

function BlockPart({ block, index, seq, authorKind, ...line }: PartPlace & { block: UiBlock; index: number }) {
  const [unfolded, setUnfolded] = useState(false);
  const { conversationId, streaming } = line;
  const byTheTeam = authorKind === 'agent' || authorKind === 'system';
  useLayoutEffect(() => {
    if (block.id && byTheTeam && !streaming) noteBlock(conversationId, block.id, { seq, index });
  }, [block.id, seq, index, streaming]);

  if (isAskBlock(block) && !byTheTeam) return <CodeView code={JSON.stringify(block, null, 2)} lang="ui" />;
  const superseded = block.id && isSuperseded(conversationId, block.id, { seq, index });
  return (
    <>
      {superseded && (
        <button
          type="button"
          class="superseded touch-target"
          aria-expanded={unfolded}
          onClick={() => setUnfolded(!unfolded)}
        >
          Updated below
        </button>
      )}
      {(!superseded || unfolded) && <LazyBlock block={block} index={index} {...line} />}
    </>
  );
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
  return <LazyMiniApp messageId={messageId} index={index} attrs={attrs} />;
}
