import { originScheduleId } from '../../../common/origin.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';

/** The model at home that the person had picked for the words this work is from: it goes on there, or would tell another of them. */
export function homeOfWork(
  { tasks, scheduler, splits }: Pick<Services, 'tasks' | 'scheduler' | 'splits'>,
  { taskId, conversationId, origin, coalesceKey }: Pick<Wake, 'taskId' | 'conversationId' | 'origin' | 'coalesceKey'>,
): string | undefined {
  // A task's room has its id.
  const told = [taskId, conversationId].flatMap((id) => (id && tasks.repo.get(id)?.ledger.toldAtHome) || []);
  const scheduleId = originScheduleId(origin);
  const planned = scheduleId ? scheduler.get(scheduleId)?.payload.toldAtHome : undefined;
  return told[0] ?? planned ?? splits.homeOfResults({ coalesceKey });
}

/** Another model may go on with it: the person said yes. */
export function letWorkLeaveHome(
  { tasks, scheduler, splits }: Pick<Services, 'tasks' | 'scheduler' | 'splits'>,
  { taskId, conversationId, origin, coalesceKey }: Pick<Wake, 'taskId' | 'conversationId' | 'origin' | 'coalesceKey'>,
): void {
  splits.letResultsLeaveHome({ coalesceKey });
  for (const id of new Set([taskId, conversationId]))
    if (id && tasks.repo.get(id)?.ledger.toldAtHome)
      tasks.mutate(id, (task) => {
        delete task.ledger.toldAtHome;
      });
  const scheduleId = originScheduleId(origin);
  if (scheduleId && scheduler.get(scheduleId)?.payload.toldAtHome)
    scheduler.update(scheduleId, { payload: { toldAtHome: undefined } });
}
