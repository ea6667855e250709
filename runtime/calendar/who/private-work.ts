import type { Task } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';

/** Whether others learn of a to-do only that it takes time: it is "Only me" work, or belongs to a private space. */
export function isPrivateWork({ tasks, org }: Services, { private: isMarked, parentId, spaceId, assigneeId }: Task) {
  const quest = parentId ? tasks.repo.get(parentId) : undefined;
  const agent = assigneeId ? org.get(assigneeId) : undefined;
  const isHidden = (id: string | undefined) => id !== undefined && org.spaces.get(id)?.kind === 'private';
  return Boolean(isMarked || quest?.private) || [spaceId, quest?.spaceId, agent?.spaceId].some(isHidden);
}
