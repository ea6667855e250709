import { effect } from '@preact/signals';
import type { Schedule } from '../../../../common/records/schedule.ts';
import type { Task } from '../../../../common/records/task.ts';
import { scheduleList } from '../../data/lists.ts';
import { SignalMap } from '../../data/signal-map.ts';

const remindersByTask = new SignalMap<Schedule>();

effect(() => {
  const latestFirst = scheduleList.items.value
    .filter(({ active, taskId }) => active && taskId)
    .sort((a, b) => nextRun(b) - nextRun(a));
  remindersByTask.replace(new Map(latestFirst.map((schedule) => [schedule.taskId ?? '', schedule])));
});

/** The reminder about one of these tasks that comes first. Somebody must hold `scheduleList`. */
export function nextReminder(tasks: readonly Task[]): Schedule | undefined {
  return tasks.flatMap(({ id }) => remindersByTask.get(id) ?? []).sort((a, b) => nextRun(a) - nextRun(b))[0];
}

function nextRun({ nextAt }: Schedule): number {
  return nextAt ?? Number.MAX_SAFE_INTEGER;
}
