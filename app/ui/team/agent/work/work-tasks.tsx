import { useComputed } from '@preact/signals';
import { planSteps } from '../../../../../common/tasks/steps.ts';
import { lastMoved } from '../../../../../common/tasks/task-state.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { dayMs, minuteMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Fold } from '../../../controls/layout/fold.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
import { relativeTime } from '../../../controls/time-texts.ts';
import { useNow } from '../../../controls/use-now.ts';
import { pageTimeZone } from '../../../data/calendar/calendar-window.ts';
import { liveRuns } from '../../../data/organisation.ts';
import type { TaskRecord } from '../../../data/tasks/task-records.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { offeredAreas } from '../../../foundation/page-signals.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { openTask } from '../../../tasks/open-task.ts';
import { holdUpText } from '../../../tasks/work-state.ts';

export function WorkTasks({ agentId }: { agentId: string }) {
  const now = useNow(minuteMs);
  // As a text, so that a turn's progress does not sort the tasks again.
  const runningIds = useComputed(() => liveRuns.value.flatMap(({ taskId }) => taskId ?? []).join(' ')).value;
  const running = new Set(runningIds.split(' '));
  const tasks = taskRecords.list.value;
  const { open, older, waiting, still } = taskBuckets(tasks, agentId, running, now);
  const own = new Set([...open, ...older].map(({ id }) => id));
  const children = tasks.filter(({ parentId }) => parentId && own.has(parentId));

  const row = (task: TaskRecord) => {
    const detail =
      holdUpText(task, now, pageTimeZone.value) ??
      (task.status === 'waiting'
        ? 'Waiting'
        : taskDetail(task, {
            running: running.has(task.id),
            parent: taskRecords.peek(task.parentId ?? ''),
            children: children.filter(({ parentId }) => parentId === task.id),
            now,
          }));
    return (
      <ListRow
        key={task.id}
        label={task.title}
        hint={detail}
        title={detail}
        disabled={!canCall('tasks.get')}
        onClick={() => openTask(task.id)}
      />
    );
  };

  const all = (
    <Button variant="ghost" onClick={() => goTo.tasks(agentId)}>
      All tasks
    </Button>
  );
  return (
    <Group label="Active tasks" title="Active tasks" actions={offeredAreas.value.includes('tasks') && all}>
      <div class="work-tasks">
        {open.map(row)}
        {still && (
          <p class="muted">
            {older.length + waiting.length > 0 ? 'Nothing moved in the last 24 hours.' : 'No open tasks.'}
          </p>
        )}
        {older.length > 0 && <Fold label={`${older.length} older open`}>{older.map(row)}</Fold>}
        {waiting.length > 0 && <Fold label={`${waiting.length} waiting`}>{waiting.map(row)}</Fold>}
      </div>
    </Group>
  );
}

/** An agent's unfinished tasks, the one that moved last first. `running` holds the ids that a live run names. */
function taskBuckets(tasks: readonly TaskRecord[], agentId: string, running: ReadonlySet<unknown>, now: number) {
  const own = tasks.filter(({ assigneeId }) => assigneeId === agentId).sort((a, b) => lastMoved(b) - lastMoved(a));
  const isRecent = (task: TaskRecord) => running.has(task.id) || now - lastMoved(task) < dayMs;
  const open = own.filter(({ status }) => status === 'open');
  const waiting = own.filter(({ status }) => status === 'waiting');
  return {
    open: open.filter(isRecent),
    older: open.filter((task) => !isRecent(task)),
    waiting,
    still: ![...open, ...waiting].some(isRecent),
  };
}

interface TaskSurroundings {
  running: boolean;
  parent?: TaskRecord;
  children: readonly TaskRecord[];
  now: number;
}

function taskDetail(task: TaskRecord, { running, parent, children, now }: TaskSurroundings): string {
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
