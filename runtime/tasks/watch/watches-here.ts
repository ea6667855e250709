import type { Task } from '../../../common/records/task.ts';
import { agentOwnerOf } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';

/** Of a company's PCs one looks after each task: where its agent runs, else the one that sees to what has no agent. */
export function watchesHere(services: Services, task: Task): boolean {
  const agentId = agentOwnerOf(task);
  return agentId ? services.pcs.agentElsewhere(agentId) === undefined : services.pcs.seesTo(task.id);
}
