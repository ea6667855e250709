import { useEffect } from 'preact/hooks';
import type { AssigneeKind } from '../../../../common/records/task.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import type { TimeRange } from '../../data/calendar/calendar-window.ts';
import { finishedTasks } from '../../data/load/all-tasks.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { todayRange } from '../../data/page-clock.ts';
import { putTasks, setFinishedSince } from '../../data/tasks/task-store.ts';
import { canCall } from '../../foundation/link/session.ts';

/** A result that came in the night, or over the weekend, has not been seen yet. */
const unseenMs = 3 * dayMs;

/** The store keeps what was finished lately from then on, also over a new load. Says so when it could not be read. */
export function useLatelyFinished(): string | undefined {
  const from = todayRange.value.from - unseenMs;
  useEffect(() => void setFinishedSince(from), [from]);
  return useFinished({ from }).error;
}

/** Reads what was finished in that time, by all or by one kind of member. A failure leaves what is shown. */
export function useFinished({ from, to }: Partial<TimeRange> = {}, by?: AssigneeKind) {
  const ready = liveDataShown.value && canCall('tasks.list');
  const { loading, error } = useLoad(async () => {
    if (ready && from !== undefined)
      putTasks(await finishedTasks({ completedSince: from, completedBefore: to, assigneeKind: by }));
  }, [from, to, by, ready]);
  return { loading, error: error && `What was done could not be loaded · ${error}` };
}
