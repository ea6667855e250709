import type { BlockResult } from '../../../../../../../common/blocks/block.ts';
import { isAskBlock } from '../../../../../../../common/blocks/catalog/block-catalog.ts';
import type { AppPart, MessagePart } from '../../../../../../../common/blocks/message/split-message-parts.ts';
import type { AuthorKind } from '../../../../../../../common/records/message.ts';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';
import { MarkdownView } from '../../../../../controls/markdown/markdown-view.tsx';
import { memo } from '../../../../../controls/memo.ts';
import { blockLabel, blockTitle } from './block-labels.ts';
import { Skeleton, SourceFallback } from './placeholders.tsx';

/** Blocks, diagrams and mini-apps have no views yet: each shows what it is, with its source behind that. */
export const PartView = memo(function PartView({ part, authorKind }: { part: MessagePart; authorKind: AuthorKind }) {
  switch (part.kind) {
    case 'markdown':
      return <MarkdownView text={part.text} />;
    case 'code':
      return <CodeView code={part.text} lang={part.lang} />;
    case 'mermaid':
      return (
        <SourceFallback icon="tree-structure" label="Diagram" note={notShownYet} source={part.source} lang="mermaid" />
      );
    case 'ui-pending':
      return <Skeleton label={blockLabel(part.hint)} />;
    case 'ui':
      return <BlockPart result={part.result} mayAsk={authorKind === 'agent' || authorKind === 'system'} />;
    case 'app':
      return authorKind === 'agent' ? <MiniAppPart part={part} /> : <CodeView code={part.html} lang="app" />;
  }
});

const notShownYet = 'can’t be shown here yet';

function BlockPart({ result, mayAsk }: { result: BlockResult; mayAsk: boolean }) {
  if (!result.ok) return <Broken source={result.source ?? result.error} lang="ui" />;
  const { block } = result;
  const source = JSON.stringify(block, null, 2);
  if (isAskBlock(block) && !mayAsk) return <CodeView code={source} lang="ui" />;
  const icon = isAskBlock(block) ? 'chat-circle-dots' : 'squares-four';
  const note = `${blockLabel(block.type)}, ${notShownYet}`;
  return <SourceFallback icon={icon} label={blockTitle(block)} note={note} source={source} lang="ui" />;
}

function MiniAppPart({ part: { index, attrs, html, error } }: { part: AppPart }) {
  if (index < 0) return <Skeleton label={attrs.title ?? 'app'} />;
  if (error) return <Broken source={html || error} lang="app" />;
  return (
    <SourceFallback
      icon="app-window"
      label={attrs.title ?? 'App'}
      note={`mini-app, ${notShownYet}`}
      source={html}
      lang="app"
    />
  );
}

function Broken(code: { source: string; lang: string }) {
  return <SourceFallback icon="warning-circle" label="Couldn't display" {...code} />;
}
