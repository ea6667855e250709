import { useEffect } from 'preact/hooks';
import { Spinner } from '../controls/spinner.tsx';
import { groupFromText, isSplitGroupRunning } from '../data/splits/split.ts';
import { splitProgressText } from '../data/splits/split-texts.ts';
import { splitGroupsOfRun, watchSplits } from '../data/splits/splits-cache.ts';
import type { RunEntry } from '../runs/run-steps.ts';
import { splitCallContext } from '../runs/split-call-context.ts';
import { dataText } from '../runs/steps/data-block.tsx';
import { Step } from '../runs/steps/step.tsx';
import { SplitLanesView } from './split-lanes.tsx';
import { SplitRows } from './split-rows.tsx';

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
