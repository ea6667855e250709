import type { Task, TaskView } from '../../../common/records/task.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';

/** The task or step an agent works on when a line arrives in the task's room. */
export function workItemFor(task: TaskView, agentId: string, stepId?: string): Task {
  const own = [task, ...task.steps].filter((item) => item.assigneeKind === 'agent' && item.assigneeId === agentId);
  return (
    own.find(({ id }) => id === stepId) ??
    own.find((item) => item === task || !isClosedStatus(item.status)) ??
    own[0] ??
    task
  );
}
