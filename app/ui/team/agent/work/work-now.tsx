import { withBlockWords } from '../../../../../common/blocks/message/block-words.ts';
import type { LiveActivity } from '../../../../../common/records/activity.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { Icon } from '../../../controls/icon.tsx';
import type { IconName } from '../../../controls/icon-names.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { elapsedLabel, pastTime, spanLength } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { liveRunText } from '../../../conversation/live-run-text.ts';
import { agentStatus } from '../../../data/agent-status.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { useOtherPlace } from '../../../data/company-pcs.ts';
import { agentRecords, liveRuns } from '../../../data/organisation.ts';
import { splitPartLabel } from '../../../data/splits/split-part-label.ts';
import { splitsCache } from '../../../data/splits/splits-cache.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { StopRunButton } from '../../../runs/stop-run-button.tsx';
import { StopSplitButton } from '../../../splits/stop-split-button.tsx';
import { openTask } from '../../../tasks/open-task.ts';
import { modelFactsText } from '../model-facts.ts';
import { type AgentLog, isLiveRun } from './agent-log.ts';

interface WorkNowProps {
  agentId: string;
  log: AgentLog;
  onThisPc: string;
  onJump(runId: string): void;
}

export function WorkNow({ agentId, log, onThisPc, onJump }: WorkNowProps) {
  const runs = liveRuns.value.filter((run) => run.agentId === agentId);
  const cards = workCards(runs, (groupId) => splitsCache.value.get(groupId)?.parentRunId);
  return (
    <Group label="Now" title="Now">
      {cards.map((card) => (
        <WorkCardView key={card.key} card={card} onJump={() => card.logged && onJump(card.logged)} />
      ))}
      {cards.length === 0 && <WorkIdle agentId={agentId} log={log} onThisPc={onThisPc} />}
    </Group>
  );
}

function WorkCardView({ card: { run, parts, startedAt }, onJump }: { card: WorkCard; onJump(): void }) {
  const note = run ? liveRunText(run) : `${parts.length} of ${countOf(parts[0]?.split?.of ?? 0, 'part')} at work`;
  return (
    <Card class="work-card">
      <div class="line">
        <span class="state-dot tone-ok" />
        <button type="button" class="grow touch-target" title={`${note} – show in the activity log`} onClick={onJump}>
          <b class="ellipsis">{note}</b>
        </button>
        <time class="count">{elapsedLabel(startedAt, useNow(30_000))}</time>
        {run && mayStop(run) && <StopRunButton variant="secondary" runId={run.runId} agentId={run.agentId} />}
      </div>
      {run && <WorkFacts run={run} />}
      {parts.map((part) => (
        <WorkPart key={part.runId} run={part} />
      ))}
    </Card>
  );
}

function WorkPart({ run }: { run: LiveActivity }) {
  const { agentId, split } = run;
  if (!split) return null;
  return (
    <div class="part line">
      <button type="button" class="place touch-target" onClick={() => goTo.split(agentId, split.id)}>
        <span class="ellipsis">{splitPartLabel(split)}</span>
      </button>
      <small class="grow ellipsis">{liveRunText(run)}</small>
      {run.deviceId ? (
        mayStop(run) && <StopRunButton runId={run.runId} agentId={agentId} />
      ) : (
        <StopSplitButton part={{ ...split, status: 'running' }} small />
      )}
    </div>
  );
}

/** The company stops its agents for a member only in chats of theirs, and no part of their work alone. */
function mayStop({ ofCompany, chats = [], split }: LiveActivity): boolean {
  return canCall('runs.cancel') && (!ofCompany || (chats.length > 0 && !split));
}

function WorkFacts({ run }: { run: LiveActivity }) {
  const { conversationId, taskId, origin } = run;
  const chat = conversationId ? chatsById.get(conversationId) : undefined;
  const model = modelFactsText(run);
  const pc = useOtherPlace(run);
  return (
    <small class="line wrap">
      {chat && <Place icon="chat-circle" text={chatTitle(chat)} onOpen={() => goTo.chat(chat.id)} />}
      {taskId && (
        <Place
          icon="list-checks"
          text={taskRecords.get(taskId)?.title || 'Task'}
          onOpen={canCall('tasks.get') ? () => openTask(taskId) : undefined}
        />
      )}
      {!chat && !taskId && origin?.label && <span>{origin.label}</span>}
      {pc && <span>on {pc.name}</span>}
      {model && (
        <span class="ellipsis" title={model}>
          {model}
        </span>
      )}
    </small>
  );
}

function Place({ icon, text, onOpen }: { icon: IconName; text: string; onOpen?(): void }) {
  return (
    <button type="button" class="place touch-target" disabled={!onOpen} onClick={onOpen}>
      <Icon name={icon} size={14} />
      <span class="ellipsis">{text}</span>
    </button>
  );
}

function WorkIdle({ agentId, log, onThisPc }: Omit<WorkNowProps, 'onJump'>) {
  const agent = agentRecords.get(agentId);
  const status = agent && agentStatus(agent);
  const why = status?.key === 'paused' ? status.label : status?.tip;
  const last = log.state.value.turns?.findLast(({ run }) => !isLiveRun(run) && run.endedAt)?.run;
  const after = last && spanLength(last);
  const said = last?.summary && withBlockWords(last.summary, ' · ');
  const ended = last?.endedAt
    ? presentTexts([`Last run${onThisPc} ended ${pastTime(last.endedAt)}`, after && `after ${after}`, said]).join(' · ')
    : undefined;
  return (
    <div>
      <p class="muted">Not working right now.</p>
      {why && <p>{why}</p>}
      {/* Its place is kept while the log loads. */}
      <small class="ellipsis" title={ended}>
        {ended ?? '\u00a0'}
      </small>
    </div>
  );
}

interface WorkCard {
  key: string;
  /** Absent when only parts of its split work still run. */
  run?: LiveActivity;
  /** The running turns of its parts. */
  parts: LiveActivity[];
  startedAt: number;
  /** The turn in the log that this is about, once it is known. */
  logged?: string;
}

/** What an agent works on now, the oldest first: its turns, each with the parts that it split off. */
function workCards(runs: readonly LiveActivity[], originOf: (groupId: string) => string | undefined): WorkCard[] {
  const cards = new Map<string, WorkCard>();
  for (const run of runs)
    if (!run.split)
      cards.set(run.runId, { key: run.runId, run, parts: [], startedAt: run.startedAt, logged: run.runId });
  for (const run of runs.toSorted((a, b) => (a.split?.idx ?? 0) - (b.split?.idx ?? 0))) {
    if (!run.split) continue;
    const logged = originOf(run.split.groupId);
    const key = logged && cards.has(logged) ? logged : `split:${run.split.groupId}`;
    const { parts = [], startedAt = run.startedAt, ...card } = cards.get(key) ?? { key, logged };
    cards.set(key, { ...card, parts: [...parts, run], startedAt: Math.min(startedAt, run.startedAt) });
  }
  return [...cards.values()].sort((a, b) => a.startedAt - b.startedAt);
}
