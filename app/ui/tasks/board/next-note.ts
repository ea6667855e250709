import { effect } from '@preact/signals';
import type { Schedule } from '../../../../common/records/schedule.ts';
import type { Task } from '../../../../common/records/task.ts';
import { scheduleList } from '../../data/lists.ts';
import { SignalMap } from '../../data/signal-map.ts';

const notesByTask = new SignalMap<Schedule>();

effect(() => {
  const latestFirst = scheduleList.items.value
    .filter(({ active, taskId }) => active && taskId)
    .sort((a, b) => nextRun(b) - nextRun(a));
  notesByTask.replace(new Map(latestFirst.map((schedule) => [schedule.taskId ?? '', schedule])));
});

/** The reminder about one of these tasks that comes first. Somebody must hold `scheduleList`. */
export function nextNote(tasks: readonly Task[]): Schedule | undefined {
  return tasks.flatMap(({ id }) => notesByTask.get(id) ?? []).sort((a, b) => nextRun(a) - nextRun(b))[0];
}

function nextRun({ nextAt }: Schedule): number {
  return nextAt ?? Number.MAX_SAFE_INTEGER;
}
