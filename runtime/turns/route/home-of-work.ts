import { originScheduleId } from '../../../common/origin.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';

/** The model at home that the person had picked for the words this work is from: it goes on there, or would tell another of them. */
export function homeOfWork(
  { tasks, scheduler }: Pick<Services, 'tasks' | 'scheduler'>,
  { taskId, conversationId, origin }: Pick<Wake, 'taskId' | 'conversationId' | 'origin'>,
): string | undefined {
  // A task's room has its id.
  const told = [taskId, conversationId].flatMap((id) => (id && tasks.repo.get(id)?.ledger.toldAtHome) || []);
  const scheduleId = originScheduleId(origin);
  return told[0] ?? (scheduleId ? scheduler.get(scheduleId)?.payload.toldAtHome : undefined);
}

/** The same of all that a turn reads for the wake, such as results of split work. These may share it with other news of the chat. */
export function homeOfNews(services: Pick<Services, 'tasks' | 'scheduler' | 'splits'>, wake: Wake): string | undefined {
  return homeOfWork(services, wake) ?? services.splits.homeOfResults(wake);
}

/** Another model may go on with it: the person said yes. */
export function letNewsLeaveHome({ tasks, scheduler, splits }: Services, wake: Wake): void {
  const { taskId, conversationId, origin } = wake;
  splits.letResultsLeaveHome(wake);
  for (const id of new Set([taskId, conversationId]))
    if (id && tasks.repo.get(id)?.ledger.toldAtHome)
      tasks.mutate(id, (task) => {
        delete task.ledger.toldAtHome;
      });
  const scheduleId = originScheduleId(origin);
  if (scheduleId && scheduler.get(scheduleId)?.payload.toldAtHome)
    scheduler.update(scheduleId, { payload: { toldAtHome: undefined } });
}
