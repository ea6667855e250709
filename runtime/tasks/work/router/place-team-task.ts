import { errorText } from '../../../../common/errors.ts';
import { humanId, isHumanId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { assignerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { giveTask } from '../giving/give-task.ts';
import { parseWorkTarget } from '../giving/work-target.ts';
import { routeWork } from './route-work.ts';

/** Gives an ownerless task an owner. Whoever places or closes it while the router thinks wins. */
export async function placeTeamTask(services: Services, taskId: string): Promise<TaskView | undefined> {
  const task = ownerless(services, taskId);
  if (!task) return undefined;
  const giverId = assignerOf(task);
  const pick = await routeWork(services, task, giverId, task.ledger.team);
  if (!ownerless(services, taskId)) return undefined;
  try {
    return giveTask(services, taskId, pick, giverId);
  } catch (error) {
    services.log.warn('placing a task failed – its giver keeps it', { taskId, error: errorText(error) });
    const keeper = isHumanId(giverId) || isLiveAgentId(services, giverId) ? giverId : humanId;
    return giveTask(services, taskId, parseWorkTarget(keeper, giverId), giverId);
  }
}

function ownerless({ tasks }: Services, taskId: string): Task | undefined {
  const task = tasks.repo.get(taskId);
  return task?.assigneeKind === 'team' && !isClosedStatus(task.status) ? task : undefined;
}
