import type { SplitGroupView, SplitPartView } from '../../../common/records/split.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { Spinner } from '../controls/spinner.tsx';
import { authorName } from '../data/organisation.ts';
import { splitPartLabel } from '../data/splits/split-part-label.ts';
import { splitDuration } from '../data/splits/split-texts.ts';
import { RunItemList } from '../runs/run-item-list.tsx';
import { Step } from '../runs/steps/step.tsx';
import { useRunItems } from '../runs/use-run-items.ts';
import { splitPartMenu } from './split-menu.ts';
import { SplitStatusIcon, splitStatuses } from './split-status.tsx';
import { StopSplitButton } from './stop-split-button.tsx';
import { useModelLabel } from './use-model-label.ts';
import './split-rows.css';

const shownSteps = 6;

/** The parts one under the other, each to be opened. */
export function SplitRows({ group }: { group: SplitGroupView }) {
  return (
    <ul class="run-items split-rows" aria-label={`Splits of ${authorName(group.agentId)}`}>
      {group.splits
        .toSorted((a, b) => a.idx - b.idx)
        .map((part) => (
          <SplitRow key={part.id} part={part} />
        ))}
    </ul>
  );
}

function SplitRow({ part }: { part: SplitPartView }) {
  const menu = useContextMenu(() => splitPartMenu(part));
  const { status, error, run } = part;
  return (
    <li {...menu}>
      <Step
        icon={<SplitStatusIcon status={status} />}
        verb={splitPartLabel(part)}
        target={useModelLabel(part)}
        end={splitDuration(part)}
        title={presentTexts([part.title, error]).join(' – ')}
      >
        {() => (
          <>
            {error && <small class={`toned tone-${status === 'queued' ? 'default' : 'error'}`}>{error}</small>}
            {run ? <SplitRowSteps runId={run.id} part={part} /> : <small>{splitStatuses[status].word}</small>}
          </>
        )}
      </Step>
      <StopSplitButton part={part} small />
    </li>
  );
}

function SplitRowSteps({ runId, part }: { runId: string; part: SplitPartView }) {
  const live = part.status === 'running';
  const { steps, error } = useRunItems(runId, part.agentId, live);
  if (error) return <small class="toned tone-error">{error}</small>;
  if (!steps) return <Spinner size={14} />;
  if (steps.chunks.value.length === 0) return live || part.error ? null : <small>No steps recorded</small>;
  return <RunItemList steps={steps} live={live} window={shownSteps} />;
}
