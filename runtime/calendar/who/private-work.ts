import type { Task } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';

/** Whether others learn of a to-do only that it takes time: it, or its quest, is "Only me" work or of a private space. */
export function isPrivateWork({ tasks, org }: Services, task: Task): boolean {
  const quest = task.parentId ? tasks.repo.get(task.parentId) : undefined;
  const isPrivateSpace = (id: string | undefined) => id !== undefined && org.spaces.get(id)?.kind === 'private';
  const isHidden = ({ private: isMarked, spaceId, assigneeId }: Task) =>
    isMarked || isPrivateSpace(spaceId) || isPrivateSpace(assigneeId && org.get(assigneeId)?.spaceId);
  return [task, quest].some((work) => work && isHidden(work));
}
