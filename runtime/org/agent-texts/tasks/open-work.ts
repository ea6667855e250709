import type { TaskView } from '../../../../common/records/task.ts';
import { isQuest } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { isOpenTask } from './task-words.ts';

/** An agent's open work: the quests it owns or has a step in, the most pressing first, and its loose to-dos. */
export function openWorkOf({ tasks }: Services, agentId: string): { quests: TaskView[]; other: TaskView[] } {
  const open = tasks.openFor(agentId);
  const questIds = new Set(open.flatMap((task) => (isQuest(task) ? task.id : (task.parentId ?? []))));
  const quests = [...questIds].flatMap((id) => tasks.get(id) ?? []).filter(isOpenTask);
  return {
    quests: quests.sort((a, b) => b.priority - a.priority || a.createdAt - b.createdAt),
    other: open.filter((task) => !isQuest(task) && !task.parentId),
  };
}
