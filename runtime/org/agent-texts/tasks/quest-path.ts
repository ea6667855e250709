import type { Task } from '../../../../common/records/task.ts';
import type { Services } from '../../../services.ts';

const maxDepth = 4;

/** The titles of the tasks above a task, nearest first. */
export function questPath({ tasks }: Services, task: Task): string[] {
  const path = [task];
  for (let id = task.parentId; id && path.length <= maxDepth; ) {
    const parent = tasks.get(id);
    if (!parent || path.some((seen) => seen.id === parent.id)) break;
    path.push(parent);
    id = parent.parentId;
  }
  return path.slice(1).map(({ title }) => title);
}
