import type { TaskView } from '../../../../common/records/task.ts';
import { assignerOf } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { afterWrite } from '../after-write.ts';
import type { CreateOptions, NewTask } from '../changes/create-task.ts';
import { placeTask } from './owner-change.ts';
import { parseWorkTarget, storeTaskRoute, type TaskRoute } from './work-target.ts';

export function createTaskFor(
  services: Services,
  input: NewTask,
  to: string,
  { route, ...options }: CreateOptions & { route?: TaskRoute },
): TaskView {
  const { kind, id } = parseWorkTarget(to, input.createdBy);
  const task = services.tasks.create({ ...input, assigneeKind: kind, assigneeId: id }, options);
  afterWrite(services, task, () => storeTaskRoute(services, task, route, input.createdBy));
  return task;
}

export async function awaitPlacing(
  services: Services,
  taskId: string,
  route?: TaskRoute,
  giverId?: string,
): Promise<TaskView | undefined> {
  await placeTask(services, taskId);
  const task = services.tasks.get(taskId);
  if (task) storeTaskRoute(services, task, route, giverId ?? assignerOf(task));
  return task;
}
