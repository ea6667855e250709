import { isRequest } from '../../../common/records/is-request.ts';
import type { Task } from '../../../common/records/task.ts';
import { isPrivateSpace } from '../../org/agents/personal-agents.ts';
import type { Services } from '../../services.ts';

/** Whether others learn of a to-do only that it takes time: it, or its quest, is "Only me" work or of a private space. */
export function isPrivateWork(services: Services, task: Task): boolean {
  const { tasks, agents } = services;
  const quest = task.parentId ? tasks.repo.get(task.parentId) : undefined;
  const isHidden = ({ private: isMarked, spaceId, assigneeId }: Task) =>
    isMarked ||
    isPrivateSpace(services, spaceId) ||
    isPrivateSpace(services, assigneeId && agents.get(assigneeId)?.spaceId);
  return isRequest(task) || [task, quest].some((work) => work && isHidden(work));
}
