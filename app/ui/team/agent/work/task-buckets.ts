import { planSteps } from '../../../../../common/tasks/steps.ts';
import { lastMoved } from '../../../../../common/tasks/task-state.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { dayMs } from '../../../../../common/time/durations.ts';
import { relativeTime } from '../../../controls/time-texts.ts';
import type { TaskRecord } from '../../../data/tasks/task-records.ts';

/** An agent's unfinished tasks, the one that moved last first. `running` holds the ids that a live run names. */
export function taskBuckets(tasks: readonly TaskRecord[], agentId: string, running: ReadonlySet<unknown>, now: number) {
  const own = tasks.filter(({ assigneeId }) => assigneeId === agentId).sort((a, b) => lastMoved(b) - lastMoved(a));
  const isRecent = (task: TaskRecord) => running.has(task.id) || now - lastMoved(task) < dayMs;
  const open = own.filter(({ status }) => status === 'open');
  return {
    open: open.filter(isRecent),
    older: open.filter((task) => !isRecent(task)),
    waiting: own.filter(({ status }) => status === 'waiting'),
  };
}

interface TaskSurroundings {
  running: boolean;
  parent?: TaskRecord;
  children: readonly TaskRecord[];
  now: number;
}

export function taskDetail(task: TaskRecord, { running, parent, children, now }: TaskSurroundings): string {
  const todos = children.filter(({ status }) => status !== 'dropped');
  const steps = planSteps(task.ledger.plan ?? []);
  return presentTexts([
    running && 'Working on it now',
    task.kind === 'quest' &&
      `Quest · ${todos.filter(({ status }) => status === 'done').length} of ${countOf(todos.length, 'to-do')} done`,
    parent && `In ${parent.title}`,
    steps.length > 0 && `${steps.filter(({ done }) => done).length} of ${countOf(steps.length, 'step')}`,
    `moved ${relativeTime(lastMoved(task), now)}`,
  ]).join(' · ');
}
