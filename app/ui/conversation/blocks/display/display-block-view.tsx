import { useId, useState } from 'preact/hooks';
import type { BlockOf, DisplayBlock } from '../../../../../common/blocks/block.ts';
import { Tabs } from '../../../controls/choices/tabs.tsx';
import { ErrorBoundary } from '../../../controls/error-boundary.tsx';
import { SourceFallback } from '../../../controls/markdown/placeholders.tsx';
import { ChartBlock } from '../chart/chart-block.tsx';
import { MediaBlock } from '../media/media-block.tsx';
import { CalloutBlock } from './callout-block.tsx';
import { CardsBlock } from './cards-block.tsx';
import { CompareBlock } from './compare-block.tsx';
import { FileBlock } from './file-block.tsx';
import { ProgressBlock } from './progress-block.tsx';
import { StepsBlock, TimelineBlock } from './sequence-blocks.tsx';
import { StatsBlock } from './stats-block.tsx';
import { TableBlock } from './table-block.tsx';
import './display-block.css';

export function DisplayBlockView({ block }: { block: DisplayBlock }) {
  const titled = block.title && !['callout', 'file', 'progress'].includes(block.type);
  return (
    <ErrorBoundary fallback={() => <SourceFallback source={JSON.stringify(block, null, 2)} lang="ui" />}>
      <div class="display-block" data-block={block.type}>
        {titled && <b>{block.title}</b>}
        {contentOf(block)}
      </div>
    </ErrorBoundary>
  );
}

function contentOf(block: DisplayBlock) {
  switch (block.type) {
    case 'callout':
      return <CalloutBlock {...block} />;
    case 'steps':
      return <StepsBlock {...block} />;
    case 'table':
      return <TableBlock {...block} />;
    case 'stats':
      return <StatsBlock {...block} />;
    case 'chart':
      return <ChartBlock {...block} />;
    case 'timeline':
      return <TimelineBlock {...block} />;
    case 'compare':
      return <CompareBlock {...block} />;
    case 'cards':
      return <CardsBlock {...block} />;
    case 'media':
      return <MediaBlock {...block} />;
    case 'file':
      return <FileBlock {...block} />;
    case 'progress':
      return <ProgressBlock {...block} />;
    case 'tabs':
      return <TabsBlock {...block} />;
  }
}

function TabsBlock({ tabs, title = 'Tabs' }: BlockOf<'tabs'>) {
  const [chosen, setChosen] = useState(0);
  const panelId = useId();
  const shown = Math.min(chosen, tabs.length - 1);
  const options = tabs.map(({ label }, place) => ({ label, value: String(place) }));
  const blocks = tabs[shown]?.blocks.filter(({ type }) => type !== 'tabs');
  return (
    <>
      <Tabs
        label={title}
        value={String(shown)}
        options={options}
        controls={panelId}
        onChange={(place) => setChosen(Number(place))}
      />
      <div key={shown} id={panelId} class="stack" role="tabpanel" aria-label={tabs[shown]?.label}>
        {blocks?.map((block, place) => (
          <DisplayBlockView key={place} block={block} />
        ))}
      </div>
    </>
  );
}
