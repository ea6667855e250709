import { useContext, useRef, useState } from 'preact/hooks';
import { countOf } from '../../../common/text/cut-text.ts';
import { useNearScreen } from '../controls/hooks/use-near-screen.ts';
import { useSpareTime } from '../controls/hooks/use-spare-time.ts';
import { memo } from '../controls/memo.ts';
import type { RunEntry } from './run-steps.ts';
import { lastWindow, type RunSteps } from './run-steps.ts';
import { splitCallContext } from './split-call-context.ts';
import { ItemStep } from './steps/item-step.tsx';
import { ToolStep } from './steps/tool-step.tsx';
import './run-item-list.css';

interface StepListProps {
  chunks: readonly (readonly RunEntry[])[];
  live: boolean;
  /** Only so many of the newest steps show, until the person asks for all. */
  window?: number;
}

export function RunItemList({ steps, ...list }: Omit<StepListProps, 'chunks'> & { steps: RunSteps }) {
  return <StepList chunks={steps.chunks.value} {...list} />;
}

export function StepList({ chunks, live, window: size }: StepListProps) {
  const [expanded, setExpanded] = useState(false);
  if (chunks.length === 0) return size || live ? null : <small>Nothing recorded for this run.</small>;
  const newest = size ? lastWindow(chunks, size) : undefined;
  return (
    <div class="run-items">
      {newest && newest.hidden > 0 && (
        <button type="button" class="earlier" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? 'Show fewer steps' : `+${countOf(newest.hidden, 'earlier step')}`}
        </button>
      )}
      {(newest && !expanded ? [newest.shown] : chunks).map((entries, index, { length }) => (
        <Chunk key={index} entries={entries} live={live} last={index === length - 1} />
      ))}
    </div>
  );
}

/**
 * A full one keeps its room until it comes near the screen or the browser has time for it: searching the page, and a
 * screen reader, find only what is drawn.
 */
const Chunk = memo(({ entries, live, last }: { entries: readonly RunEntry[]; live: boolean; last: boolean }) => {
  const place = useRef<HTMLDivElement>(null);
  const drawn = useRef(false);
  const near = useNearScreen(place);
  const hasTime = useSpareTime();
  drawn.current ||= near || hasTime || last;
  return (
    <div ref={place} class={last ? undefined : 'full'}>
      {drawn.current && entries.map((entry) => <Entry key={entry.item.id} entry={entry} live={live} />)}
    </div>
  );
});

const Entry = memo(({ entry, live }: { entry: RunEntry; live: boolean }) => {
  const { item, result } = entry;
  const SplitCall = useContext(splitCallContext);
  if (item.kind !== 'tool_call') return <ItemStep item={item} live={live} />;
  const View = (item.name === 'agents.split' && result?.data.ok !== false && SplitCall) || ToolStep;
  return <View entry={entry} live={live} />;
});
