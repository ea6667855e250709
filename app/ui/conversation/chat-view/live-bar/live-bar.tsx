import { useId } from 'preact/hooks';
import type { LiveActivity } from '../../../../../common/records/activity.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { IconButton } from '../../../controls/button.tsx';
import { lazyView } from '../../../controls/lazy.tsx';
import { offeredAreas } from '../../../foundation/page-signals.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { anyLiveRunOpen, isCrowd, toggleLiveRuns } from './open-live-runs.ts';
import './live-bar.css';
import { elapsedLabel } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { authorName, leftInChat, runsInChat } from '../../../data/organisation.ts';
import { splitPartLabel } from '../../../data/splits/split-part-label.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { StopRunButton } from '../../../runs/stop-run-button.tsx';
import { liveRunText } from '../../live-run-text.ts';

const clockMs = 30_000;

const LazyCrowd = lazyView(async () => (await import('./live-crowd.tsx')).LiveCrowd);
const LazyOnPc = lazyView(async () => (await import('./on-pc.tsx')).OnPc);
const LazyRunMore = lazyView(async () => (await import('./live-run-more.tsx')).LiveRunMore);

/** Who works in this chat right now, and what they have left running. Without a link nobody can tell, or stop them. */
export function LiveBar({ chatId }: { chatId: string }) {
  const [runs, left] = [runsInChat(chatId), leftInChat(chatId)];
  if (!rpc.isOpen) return null;
  const lines = runs.map((run) => <LiveLine key={run.runId} run={run} chatId={chatId} />);
  return (
    <div role="status" aria-live="off" aria-label="Working now">
      {isCrowd(runs) ? <LazyCrowd chatId={chatId}>{lines}</LazyCrowd> : lines}
      {left.map((run) => (
        <LiveLine key={run.runId} run={run} chatId={chatId} />
      ))}
    </div>
  );
}

function LiveLine({ run, chatId }: { run: LiveActivity; chatId: string }) {
  const { runId, agentId, split, deviceId, background, ofCompany } = run;
  const [name, moreId] = [authorName(agentId), useId()];
  const text = presentTexts([split && splitPartLabel(split), liveRunText(run)]).join(' · ');
  const open = anyLiveRunOpen([runId]);
  return (
    <>
      <div class="live-run">
        {canCall('runs.items') && (
          <IconButton
            icon={open ? 'caret-up' : 'caret-down'}
            size="small"
            iconSize={12}
            label={`${open ? 'Close' : 'Open'} what ${name} does`}
            aria-expanded={open}
            aria-controls={moreId}
            onClick={() => toggleLiveRuns([runId])}
          />
        )}
        <button
          type="button"
          class="doing touch-target"
          title={presentTexts([`${name} · ${text}`, run.step]).join('\n')}
          disabled={!canCall('agents.log') || !offeredAreas.value.includes('team')}
          onClick={() => goTo.work(agentId)}
        >
          <span class="pulse" />
          <span class="ellipsis">
            <b>{name}</b> · {text}
            {deviceId && <LazyOnPc deviceId={deviceId} />}
          </span>
          <Elapsed since={run.startedAt} />
        </button>
        {background
          ? !ofCompany && canCall('runs.cancel') && <StopRunButton runId={runId} agentId={agentId} background />
          : canCall('messages.stop') && <StopRunButton runId={runId} agentId={agentId} chatId={chatId} />}
      </div>
      <div id={moreId}>{open && <LazyRunMore run={run} chatId={chatId} />}</div>
    </>
  );
}

function Elapsed({ since }: { since: number }) {
  return <time>· {elapsedLabel(since, useNow(clockMs))}</time>;
}
