import './split-lanes.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import type { SplitGroupView, SplitPartView } from '../../../common/records/split.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { useNearScreen } from '../controls/hooks/use-near-screen.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { Spinner } from '../controls/spinner.tsx';
import { authorName } from '../data/organisation.ts';
import { groupFromText, isSplitGroupRunning } from '../data/splits/split.ts';
import { splitPartLabel } from '../data/splits/split-part-label.ts';
import { splitDuration, splitProgressText } from '../data/splits/split-texts.ts';
import { splitGroupsOfRun, watchSplits } from '../data/splits/splits-cache.ts';
import { goTo } from '../foundation/routes/router.ts';
import { StepList } from '../runs/run-item-list.tsx';
import type { RunEntry, RunSteps } from '../runs/run-steps.ts';
import { splitCallContext } from '../runs/split-call-context.ts';
import { dataText } from '../runs/steps/data-block.tsx';
import { Step } from '../runs/steps/step.tsx';
import { useRunItems } from '../runs/use-run-items.ts';
import { type Lane, laneRows } from './lane-rows.ts';
import { splitPartMenu } from './split-menu.ts';
import { SplitRows } from './split-rows.tsx';
import { SplitStatusIcon, splitStatuses } from './split-status.tsx';
import { StopSplitButton } from './stop-split-button.tsx';
import { useModelLabel } from './use-model-label.ts';

/** How many of its newest steps a lane shows at first. */
const shownSteps = 8;

interface SplitStepProps {
  entry: RunEntry;
  live: boolean;
  lanes?: boolean;
}

/** The call by which an agent split its work, with what its parts do. */
export function SplitStep({ entry: { item, result }, live, lanes }: SplitStepProps) {
  const { runId, createdAt } = item;
  useEffect(() => watchSplits({ parentRunId: runId }), [runId, result]);
  const group = groupFromText(
    splitGroupsOfRun(runId),
    createdAt,
    result && dataText(result.data.output ?? result.data.preview),
  );
  const Parts = lanes ? SplitLanesView : SplitRows;
  return (
    <Step
      icon="git-branch"
      verb="Split"
      target={group ? `· ${splitProgressText(group)}` : ''}
      title={group?.goal}
      running={(live && !result) || (group && isSplitGroupRunning(group))}
      startsOpen={lanes}
    >
      {() => (
        // What a part splits off joins this same group.
        <splitCallContext.Provider value={undefined}>
          {group ? <Parts group={group} /> : <Spinner size={14} />}
        </splitCallContext.Provider>
      )}
    </Step>
  );
}

/** The parts side by side, as they ran. */
function SplitLanesView({ group }: { group: SplitGroupView }) {
  const [known, setKnown] = useState<Record<string, KnownRun>>({});
  const box = useRef<HTMLDivElement>(null);
  const near = useNearScreen(box);
  const { rows, waiting } = laneRows(group.splits);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's controls.
    <div ref={box} class="split-lanes" role="group" aria-label={`Parts of ${authorName(group.agentId)}`}>
      {group.splits.map(
        (part) =>
          near &&
          part.run && (
            <PartSteps
              key={part.run.id}
              part={part}
              runId={part.run.id}
              onRead={(run) => setKnown((others) => ({ ...others, [part.id]: run }))}
            />
          ),
      )}
      {rows.map((lanes, index) => (
        <div key={index} class="band">
          {lanes.map((lane) => (
            <LaneView key={lane.part.id} lane={lane} run={known[lane.part.id]} />
          ))}
        </div>
      ))}
      {waiting.length > 0 && (
        <small class="waiting">
          {waiting
            .map((part) =>
              presentTexts([splitPartLabel(part), splitStatuses[part.status].word, part.error]).join(' · '),
            )
            .join('   ')}
        </small>
      )}
    </div>
  );
}

type KnownRun = ReturnType<typeof useRunItems>;

/** Draws nothing: a part's steps are read once for all its lanes. */
function PartSteps({ part, runId, onRead }: { part: SplitPartView; runId: string; onRead(run: KnownRun): void }) {
  const run = useRunItems(runId, part.agentId, part.status === 'running');
  useEffect(() => onRead(run), [run]);
  return null;
}

function LaneView({ lane, run }: { lane: Lane; run?: KnownRun }) {
  const { part, ends } = lane;
  const menu = useContextMenu(() => splitPartMenu(part));
  const end = [splitStatuses[part.status].word, splitDuration(part), `back to ${authorName(part.agentId)}`];
  return (
    <div class="lane" {...menu}>
      <LaneHead lane={lane} />
      {run?.steps && <LaneSteps lane={lane} steps={run.steps} />}
      {run?.error && <small class="toned tone-error">{run.error}</small>}
      {part.run && !run?.steps && !run?.error && <Spinner size={14} />}
      {part.status === 'queued' && part.error && lane.to === Infinity && <small class="muted">{part.error}</small>}
      {ends && (
        <small class={`end toned tone-${splitStatuses[part.status].tone}`}>
          {presentTexts([...end, part.error]).join(' · ')}
        </small>
      )}
    </div>
  );
}

function LaneHead({ lane: { part, first } }: { lane: Lane }) {
  const model = useModelLabel(part);
  const label = splitPartLabel(part);
  return (
    <header>
      <SplitStatusIcon status={part.status} />
      <button type="button" class="touch-target" title={part.title} onClick={() => goTo.split(part.agentId, part.id)}>
        <b class="ellipsis">{label}</b>
        {first && model && <small class="ellipsis">{model}</small>}
      </button>
      <StopSplitButton part={part} small />
    </header>
  );
}

function LaneSteps({ lane: { part, from, to }, steps }: { lane: Lane; steps: RunSteps }) {
  const chunks = steps.chunks.value
    .map((chunk) => chunk.filter(({ item: { createdAt } }) => createdAt >= from && createdAt < to))
    .filter(({ length }) => length > 0);
  return <StepList chunks={chunks} live={part.status === 'running'} window={shownSteps} />;
}
