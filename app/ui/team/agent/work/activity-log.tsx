import { Fragment } from 'preact';
import { asText } from '../../../../../common/json.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { memo } from '../../../controls/memo.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { dayHeading, fullTime, timeOfDay } from '../../../controls/time-texts.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { RunItemList } from '../../../runs/run-item-list.tsx';
import type { LoggedTurn } from './agent-log.ts';
import { type AgentLog, isLiveRun } from './agent-log.ts';
import { modelReason, runEndText, runLabel, runStatuses } from './run-texts.ts';

export function ActivityLog({ log, onThisPc }: { log: AgentLog; onThisPc: string }) {
  const { turns, before, error } = log.state.value;
  const [busy, run] = useBusyAction();
  if (error) return <p class="toned tone-error">{error}</p>;
  if (!turns) return <Spinner size={16} />;
  if (turns.length === 0) {
    return <p class="muted">Nothing yet. Everything this agent does{onThisPc} shows up here by itself.</p>;
  }
  const days = turns.map(({ run: { startedAt } }) => startedAt && dayHeading(startedAt));
  return (
    <>
      {before !== undefined && (
        <Button
          variant="ghost"
          class="show-earlier"
          busy={busy}
          onClick={() => run(() => log.showEarlier(), 'Could not load earlier activity')}
        >
          Show earlier
        </Button>
      )}
      <ol class="stack">
        {turns.map((turn, index) => (
          <Fragment key={turn.run.id}>
            {days[index] && days[index] !== days[index - 1] ? <li class="day count">{days[index]}</li> : null}
            <LogTurn {...turn} />
          </Fragment>
        ))}
      </ol>
    </>
  );
}

const LogTurn = memo(({ run, steps }: LoggedTurn) => {
  const { id: runId, startedAt, status, route, error } = run;
  const [stopping, act] = useBusyAction();
  const [live, label, reason] = [isLiveRun(run), runLabel(run), modelReason(asText(route?.reason))];
  const { word, tone } = runStatuses[status];
  const toldByStep = steps.chunks.value
    .at(-1)
    ?.some(({ item }) => item.kind === 'error' && item.data.message === error);
  return (
    <li class="log-turn" id={`turn-${runId}`} tabIndex={-1}>
      <div class="line">
        {startedAt !== undefined && (
          <time class="count" title={fullTime(startedAt)}>
            {timeOfDay(startedAt)}
          </time>
        )}
        {live ? <Spinner size={12} label={word} /> : <span class="state-dot" />}
        <b class="grow ellipsis" title={label}>
          {label}
        </b>
        {live && canCall('runs.cancel') && (
          <Button
            variant="ghost"
            busy={stopping}
            onClick={() => act(() => rpc.call('runs.cancel', { runId }), 'Could not stop the run')}
          >
            Stop
          </Button>
        )}
      </div>
      <div class="body">
        {reason && <small>{reason}</small>}
        <RunItemList steps={steps} live={live} />
        {!live && (
          <small class="line">
            <span class={`state-dot tone-${tone}`} />
            {runEndText(run)}
          </small>
        )}
        {error && !toldByStep && <small class="toned tone-error">{error}</small>}
      </div>
    </li>
  );
});
