import { useId, useState } from 'preact/hooks';
import type { BlockOf, Card, DisplayBlock } from '../../../../../common/blocks/block.ts';
import { stepStatusWords } from '../../../../../common/blocks/message/block-words.ts';
import { Callout } from '../../../controls/callout.tsx';
import { Tabs } from '../../../controls/choices/tabs.tsx';
import { classes } from '../../../controls/classes.ts';
import { ErrorBoundary } from '../../../controls/error-boundary.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { InlineMarkdown, MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { SourceFallback } from '../../../controls/markdown/placeholders.tsx';
import { openLink } from '../../../foundation/addresses.ts';
import { ChartBlock } from '../chart/chart-block.tsx';
import { ControlLabel } from '../control-label.tsx';
import { linkPlace } from '../link-place.ts';
import { BlockImage, MediaBlock } from '../media/media-block.tsx';
import { ProgressBar } from '../progress-bar.tsx';
import { StatusCircle } from '../status-circle.tsx';
import { FileBlock } from './file-block.tsx';
import { TableBlock } from './table-block.tsx';
import './sequence-blocks.css';
import './cards-block.css';
import './compare-block.css';
import './stats-block.css';
import './display-block.css';

const trendTones = { up: 'toned tone-ok', down: 'toned tone-error', flat: 'muted' };
const progressTones = { running: 'default', blocked: 'warn', done: 'ok', failed: 'error' };
const calloutTones = { info: 'info', success: 'ok', warning: 'warn', danger: 'error' } as const;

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

function StatsBlock({ items }: BlockOf<'stats'>) {
  return (
    <ul class="stats-block tiles">
      {items.map(({ value, label, delta, trend = 'flat', hint }, place) => (
        <li key={place} class="tile">
          <b>{value}</b>
          <span class="muted">{label}</span>
          {delta && (
            <span class={`marked ${trendTones[trend]}`}>
              {trend !== 'flat' && <Icon name={`arrow-${trend}`} size={12} title={trend} />}
              {delta}
            </span>
          )}
          {hint && <small>{hint}</small>}
        </li>
      ))}
    </ul>
  );
}

function ProgressBlock({ label, value, status = 'running', detail }: BlockOf<'progress'>) {
  const running = status === 'running';
  const reading = value === undefined ? !running && status : `${Math.round(value * 100)} %`;
  return (
    <div class={`display-block tone-${progressTones[status]}`}>
      <div class="spread">
        <InlineMarkdown text={label} class="grow" />
        <span class={running ? 'muted' : 'toned'}>{reading}</span>
      </div>
      <ProgressBar label={label} share={value ?? (running ? undefined : Number(status === 'done'))} />
      {detail && (
        <small>
          <InlineMarkdown text={detail} />
        </small>
      )}
    </div>
  );
}

function CalloutBlock({ tone, title, text }: BlockOf<'callout'>) {
  return (
    <div role={tone === 'warning' || tone === 'danger' ? 'note' : undefined}>
      <Callout tone={calloutTones[tone]}>
        {title && <b>{title}</b>}
        <MarkdownView text={text} />
      </Callout>
    </div>
  );
}

function CompareBlock({ options }: BlockOf<'compare'>) {
  const picked = options.findIndex(({ pick }) => pick);
  return (
    <div class="compare-block tiles">
      {options.map(({ name, facts = {}, pros = [], cons = [] }, place) => (
        <div key={place} class={classes('tile', place === picked && 'picked')}>
          <div class="spread">
            <b>{name}</b>
            {place === picked && (
              <b class="marked pick">
                <Icon name="check" size={12} />
                Pick
              </b>
            )}
          </div>
          {Object.keys(facts).length > 0 && (
            <dl>
              {Object.entries(facts).map(([term, value]) => (
                <div key={term} class="spread">
                  <dt class="muted">{term}</dt>
                  <dd>
                    <InlineMarkdown text={value} />
                  </dd>
                </div>
              ))}
            </dl>
          )}
          <Points points={pros} good />
          <Points points={cons} />
        </div>
      ))}
    </div>
  );
}

function Points({ points, good }: { points: string[]; good?: boolean }) {
  if (points.length === 0) return null;
  return (
    <ul aria-label={good ? 'Pros' : 'Cons'}>
      {points.map((point, place) => (
        <li key={place} class="marked">
          <Icon name={good ? 'plus' : 'x'} size={12} class={good ? 'toned tone-ok' : 'toned tone-error'} />
          <InlineMarkdown text={point} />
        </li>
      ))}
    </ul>
  );
}

function CardsBlock({ items }: BlockOf<'cards'>) {
  return (
    <ul class="cards-block tiles">
      {items.map((card, place) => (
        <CardTile key={place} {...card} />
      ))}
    </ul>
  );
}

/** The title is the button, and stretches over the card. A link's true place is always written out. */
function CardTile({ title, text, url = '', image, meta }: Card) {
  const place = linkPlace(url);
  return (
    <li class="tile">
      {image && <BlockImage src={image} alt={title} />}
      {place ? (
        <button type="button" class="marked opens" title={url} onClick={() => openLink(url)}>
          <b class="grow">
            <ControlLabel text={title} />
          </b>
          <Icon name="caret-right" size={12} />
        </button>
      ) : (
        <b>
          <InlineMarkdown text={title} />
        </b>
      )}
      {text && <InlineMarkdown text={text} />}
      {meta && <small>{meta}</small>}
      {place && <small>{place}</small>}
    </li>
  );
}

function StepsBlock({ items }: BlockOf<'steps'>) {
  return (
    <ol class="block-sequence">
      {items.map(({ title, text, status = 'todo' }, place) => (
        <li key={place}>
          <StatusCircle status={status} />
          <div>
            <InlineMarkdown text={title} />
            <span class="spoken"> ({stepStatusWords[status]})</span>
            {text && (
              <small>
                <InlineMarkdown text={text} />
              </small>
            )}
          </div>
        </li>
      ))}
    </ol>
  );
}

function TimelineBlock({ items }: BlockOf<'timeline'>) {
  return (
    <ol class="block-sequence dated">
      {items.map(({ date, title, text }, place) => (
        <li key={place}>
          <span class="muted">{date}</span>
          <span class="point" />
          <div>
            <InlineMarkdown text={title} />
            {text && (
              <small>
                <InlineMarkdown text={text} />
              </small>
            )}
          </div>
        </li>
      ))}
    </ol>
  );
}
