import { humanId, isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import type { ReturnEnd } from '../../../../common/tasks/hand-over-ends.ts';
import { assigneeOf, giversOf } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { isHumanMemberId, isLiveAgentId } from '../../../visibility/member-ids.ts';
import { giveTask } from './give-task.ts';
import { parseWorkTarget } from './work-target.ts';

/**
 * Work whose holder does not go on with it is with its giver again, who is told why. Nothing when there is nobody to whom it
 * could go back, or when an agent had asked: that one hears the end as its answer.
 */
export function returnTask(
  services: Services,
  task: Task,
  end: ReturnEnd,
  by: string,
  reason?: string,
): TaskView | undefined {
  const giver = giverOf(services, task, by);
  return giver ? giveTask(services, task.id, parseWorkTarget(giver, by), by, { back: end, note: reason }) : undefined;
}

/** The last one who gave it and is still there. */
function giverOf(services: Services, task: Task, by: string): string | undefined {
  const { createdBy, widget } = task;
  const hands = [...giversOf(task), createdBy];
  const isHere = (id: string) => isHumanMemberId(services, id) || isLiveAgentId(services, id);
  const giver = hands.find((id) => ![assigneeOf(task), by, systemId].includes(id) && isHere(id));
  if (!giver || isHumanId(giver)) return giver;
  // The owner's word ends it, and a timer belongs to a person.
  return giver === createdBy || by === humanId || widget?.type === 'timer' ? undefined : giver;
}
