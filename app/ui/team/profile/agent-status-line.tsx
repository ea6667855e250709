import type { Agent } from '../../../../common/records/agent.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { relativeTime } from '../../controls/time-texts.ts';
import type { Tone } from '../../controls/tone.ts';
import { useNow } from '../../controls/use-now.ts';
import type { AgentStatus } from '../../data/agent-status.ts';
import { agentStatus } from '../../data/agent-status.ts';
import { mainRunOf } from '../../data/organisation.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';

const tones: Record<AgentStatus['key'], Tone> = {
  working: 'ok',
  open: 'warn',
  stuck: 'error',
  idle: 'default',
  paused: 'default',
};

/** "Working · Choose the venue · Reading the house rules · 2 min ago" */
export function AgentStatusLine({ agent }: { agent: Agent }) {
  const now = useNow(minuteMs);
  if (agent.archivedAt) return <>Archived {relativeTime(agent.archivedAt, now)}</>;
  const { key, label, tip } = agentStatus(agent);
  const run = mainRunOf(agent.id);
  const what = (run?.taskId && taskRecords.get(run.taskId)?.title) || run?.origin?.label;
  const activity = run?.note !== what && run?.note !== 'Working' && run?.note;
  return (
    <>
      <b class={`toned tone-${tones[key]}`} title={tip}>
        {label}
      </b>
      {presentTexts([what, activity, run && relativeTime(run.startedAt, now)]).map((text) => ` · ${text}`)}
    </>
  );
}
