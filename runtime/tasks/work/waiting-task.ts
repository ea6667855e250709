import { isHumanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import type { TaskService } from './task-service.ts';

const maxWaiting = 50;

/**
 * The one wait of an agent that a line of `authorId` answers: within one task and its steps, or with `all` among
 * everything the agent holds. Of several, none is guessed.
 */
export function waitingTaskFor(
  tasks: TaskService,
  taskId: string,
  agentId: string,
  authorId?: string,
  all = false,
): Task | undefined {
  const items =
    all && authorId
      ? tasks.repo.list({
          assigneeKind: 'agent',
          assigneeId: agentId,
          status: ['waiting'],
          includeSteps: true,
          limit: maxWaiting,
        })
      : withSteps(tasks, taskId);
  const waiting = items.filter(({ assigneeId, status, waitingOn }) => {
    if (assigneeId !== agentId || status !== 'waiting' || waitingOn?.on !== 'who') return false;
    return authorId ? waitingOn.who === authorId : isHumanId(waitingOn.who);
  });
  return waiting.length === 1 ? waiting[0] : undefined;
}

function withSteps(tasks: TaskService, taskId: string): Task[] {
  const task = tasks.get(taskId);
  return task ? [task, ...task.steps] : [];
}
