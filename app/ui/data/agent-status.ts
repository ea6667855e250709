import { pauseOf } from '../../../common/org/agent-pause.ts';
import { waitText } from '../../../common/org/line-waits.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Task } from '../../../common/records/task.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { runTimeLabel } from '../controls/time-texts.ts';
import { isAgentWorking, openWorkByAgent, openWorkOf } from './organisation.ts';
import { workState } from './work-state.ts';

const statusLabels = {
  working: 'Working',
  open: 'Not finished',
  stuck: 'Stuck',
  idle: 'Free',
};

export interface AgentStatus {
  key: keyof typeof statusLabels | 'paused';
  label: string;
  tip?: string;
}

export function agentStatus(agent: Agent): AgentStatus {
  const { id } = agent;
  const as = (key: keyof typeof statusLabels, tip?: string) => ({ key, label: statusLabels[key], tip });
  const pause = pauseOf(agent);
  if (pause) return { key: 'paused', label: pause.label };
  if (isAgentWorking(id)) return as('working');
  const work = openWorkOf(id);
  if (!work) return as('idle');
  if (awaitsResume()) return as('open', waitText('stopped'));
  if (work.held) return as('open', waitText(work.held.cause, work.held));
  const stopped = work.open ? 'with work open' : work.left === 'failure' ? 'by an error' : 'without an answer';
  if (work.stuck) return as('stuck', `Stopped ${stopped} and did not go on. Its check-ins ended.`);
  const next = work.nextLookAt ? ` Tamsel asks again at ${runTimeLabel(work.nextLookAt)}.` : '';
  return as('open', `Stopped ${stopped}.${next}`);
}

/** All work is stopped, and not because this PC was removed. */
export function awaitsResume(): boolean {
  return workState.value?.stopped === true && !workState.value.removed;
}

/** "2 not finished · 1 stuck"; empty when all is well. */
export function agentStatusSummary(agents: readonly Agent[]): string {
  const keys = agents.filter(({ archivedAt }) => archivedAt === undefined).map((agent) => agentStatus(agent).key);
  const count = (wanted: AgentStatus['key'], word: string) => {
    const { length } = keys.filter((key) => key === wanted);
    return length > 0 && `${length} ${word}`;
  };
  return presentTexts([count('open', 'not finished'), count('stuck', 'stuck')]).join(' · ');
}

/** No model account can run the task now. */
export function isTaskHeld({ id, assigneeId = '' }: Pick<Task, 'id' | 'assigneeId'>): boolean {
  const held = openWorkByAgent.value.get(assigneeId)?.held;
  return held !== undefined && held.cause !== 'crowded' && held.taskIds.includes(id);
}
