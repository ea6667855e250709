import { useEffect } from 'preact/hooks';
import { closedStatuses } from '../../../../common/tasks/task-state.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import { liveDataShown } from '../../data/load/store-state.ts';
import { putTasks, setFinishedSince } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { todayRange } from './page-clock.ts';

/** A result that came in the night, or over the weekend, has not been seen yet. */
const unseenMs = 3 * dayMs;

/** The store keeps what was finished lately from then on, also over a new load. */
export function useLatelyFinished(): void {
  const since = todayRange.value.from - unseenMs;
  useEffect(() => void setFinishedSince(since), [since]);
  useFinishedSince(since);
}

/** Reads what was finished since then. A failure leaves what is shown. */
export function useFinishedSince(since: number | undefined): void {
  const ready = liveDataShown.value && canCall('tasks.list');
  useEffect(() => {
    if (!ready || since === undefined) return;
    const filter = { status: closedStatuses, completedSince: since, includeSteps: true, limit: 500 };
    rpc.call('tasks.list', filter).then(putTasks, () => {});
  }, [since, ready]);
}
