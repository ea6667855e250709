import type { LiveActivity } from '../../../../../common/records/activity.ts';
import { chatSpace } from '../../../../../common/records/side-tabs.ts';
import { Chip } from '../../../controls/chip.tsx';
import { useOtherPlace } from '../../../data/company-pcs.ts';
import { openBrowserList } from '../../../data/lists.ts';
import { authorName } from '../../../data/organisation.ts';
import { splitsCache } from '../../../data/splits/splits-cache.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { openAgentBrowser } from '../../../pane/tabs/open-pane.ts';
import { RunItemList } from '../../../runs/run-item-list.tsx';
import { useFollowBottom } from '../../../runs/use-follow-bottom.ts';
import { useRunItems } from '../../../runs/use-run-items.ts';
import { SplitRows } from '../../../splits/split-rows.tsx';
import { WithSplits } from '../../../splits/with-splits.tsx';
import { openTask } from '../../../tasks/open-task.ts';
import './live-run-more.css';

const shownSteps = 40;

/** What the agent of a line in the live bar has done so far in this turn. */
export function LiveRunMore({ run, chatId }: { run: LiveActivity; chatId: string }) {
  const { agentId, taskId, split, deviceId } = run;
  const group = split && splitsCache.value.get(split.groupId);
  return (
    <div class="live-run-more">
      {deviceId ? <StepsElsewhere deviceId={deviceId} /> : <StepsHere run={run} />}
      {group && <SplitRows group={group} />}
      {!deviceId && <WatchButton agentId={agentId} chatId={chatId} />}
      {taskId && canCall('tasks.get') && (
        <Chip icon="list-checks" onClick={() => openTask(taskId)}>
          {taskRecords.get(taskId)?.title || 'Task'}
        </Chip>
      )}
    </div>
  );
}

/** For an agent that works in its browser. */
function WatchButton({ agentId, chatId }: { agentId: string; chatId: string }) {
  const browsers = openBrowserList.use();
  if (!browsers.some(({ id }) => id === agentId)) return null;
  return (
    <Chip
      icon="monitor"
      title={`Open ${authorName(agentId)}'s browser: what it does, live`}
      onClick={() => openAgentBrowser(agentId, chatSpace(chatId))}
    >
      Watch live
    </Chip>
  );
}

function StepsElsewhere({ deviceId }: { deviceId: string }) {
  return <small>This runs on {useOtherPlace({ deviceId })?.name ?? 'another PC'}; its steps are there.</small>;
}

function StepsHere({ run: { runId, agentId } }: { run: LiveActivity }) {
  const { steps, error } = useRunItems(runId, agentId, true);
  const { scroller } = useFollowBottom(true);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
    <section ref={scroller} tabIndex={0} aria-label={`What ${authorName(agentId)} did`}>
      <div>
        {error && <small class="toned tone-error">{error}</small>}
        {!steps && !error && <small>Loading…</small>}
        {steps?.chunks.value.length === 0 && <small>No steps yet.</small>}
        {steps && (
          <WithSplits>
            <RunItemList steps={steps} live window={shownSteps} />
          </WithSplits>
        )}
      </div>
    </section>
  );
}
