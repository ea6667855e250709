import type { LiveActivity } from '../../../../../common/records/activity.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { Icon } from '../../../controls/icon.tsx';
import type { IconName } from '../../../controls/icon-names.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { elapsedLabel, timeOfDay } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { liveRunText } from '../../../conversation/live-run-text.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { liveRuns } from '../../../data/organisation.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { StopRunButton } from '../../../runs/stop-run-button.tsx';
import { openTask } from '../../../tasks/open-task.ts';
import { modelFactsText } from '../model-facts.ts';
import { type AgentLog, isLiveRun } from './agent-log.ts';
import { runDuration } from './run-texts.ts';

interface WorkNowProps {
  agentId: string;
  log: AgentLog;
  onJump(runId: string): void;
}

export function WorkNow({ agentId, log, onJump }: WorkNowProps) {
  const runs = liveRuns.value.filter((run) => run.agentId === agentId).sort((a, b) => a.startedAt - b.startedAt);
  return (
    <Group label="Now" title="Now">
      {runs.map((run) => (
        <WorkCard key={run.runId} run={run} onJump={() => onJump(run.runId)} />
      ))}
      {runs.length === 0 && <WorkIdle log={log} />}
    </Group>
  );
}

function WorkCard({ run, onJump }: { run: LiveActivity; onJump(): void }) {
  const { runId, agentId, conversationId, taskId, origin } = run;
  const chat = conversationId ? chatsById.get(conversationId) : undefined;
  const [note, model] = [liveRunText(run), modelFactsText(run)];
  return (
    <Card class="work-card">
      <div class="line">
        <span class="state-dot tone-ok" />
        <button type="button" class="grow touch-target" title={`${note} – show in the activity log`} onClick={onJump}>
          <b class="ellipsis">{note}</b>
        </button>
        <time class="count">{elapsedLabel(run.startedAt, useNow(30_000))}</time>
        {canCall('runs.cancel') && <StopRunButton variant="secondary" runId={runId} agentId={agentId} />}
      </div>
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
        {model && (
          <span class="ellipsis" title={model}>
            {model}
          </span>
        )}
      </small>
    </Card>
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

function WorkIdle({ log }: { log: AgentLog }) {
  const last = log.state.value.turns?.findLast(({ run }) => !isLiveRun(run) && run.endedAt)?.run;
  const after = last && runDuration(last);
  const ended = last?.endedAt
    ? presentTexts([`Last run ended ${timeOfDay(last.endedAt)}`, after && `after ${after}`, last.summary]).join(' · ')
    : undefined;
  return (
    <div>
      <p class="muted">Not working right now.</p>
      {ended && (
        <small class="ellipsis" title={ended}>
          {ended}
        </small>
      )}
    </div>
  );
}
