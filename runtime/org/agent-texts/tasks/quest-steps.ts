import { humanId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { assigneeOf, isOpenTask } from '../../../../common/tasks/task-state.ts';

interface QuestSteps {
  /** All of the person's steps, ended ones too. */
  person: Task[];
  mine: Task[];
  /** By owner. */
  others: Map<string, Task[]>;
}

/** A quest's open steps by who has to take them. */
export function questSteps({ steps }: TaskView, agentId: string): QuestSteps {
  const sorted: QuestSteps = { person: [], mine: [], others: new Map() };
  for (const step of steps) {
    const owner = assigneeOf(step);
    if (owner === humanId) sorted.person.push(step);
    else if (!isOpenTask(step)) continue;
    else if (owner === agentId) sorted.mine.push(step);
    else sorted.others.set(owner, [...(sorted.others.get(owner) ?? []), step]);
  }
  return sorted;
}
