import { useComputed } from '@preact/signals';
import { minuteMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Fold } from '../../../controls/layout/fold.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { ListRow } from '../../../controls/layout/list-row.tsx';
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
import { taskBuckets, taskDetail } from './task-buckets.ts';

export function WorkTasks({ agentId }: { agentId: string }) {
  const now = useNow(minuteMs);
  // As a text, so that a turn's progress does not sort the tasks again.
  const runningIds = useComputed(() => liveRuns.value.flatMap(({ taskId }) => taskId ?? []).join(' ')).value;
  const running = new Set(runningIds.split(' '));
  const tasks = taskRecords.list.value;
  const { open, older, waiting } = taskBuckets(tasks, agentId, running, now);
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
        {open.length === 0 && (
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
