import { dropUndefined } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import type { StepInput } from '../../../common/tasks/steps.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { holderOf } from '../work/giving/work-target.ts';
import { readOwner } from './read-owner.ts';
import type { PlanPoint } from './task-fields.ts';

export function checklistFrom(plan: readonly PlanPoint[]): StepInput[] {
  return plan.map(({ id, text, done }) => dropUndefined({ id, text, done }));
}

/** Hands over the points that name somebody. Gives a line for each that could not be; the task stands all the same. */
export async function handOverPoints(context: ToolContext, taskId: string, plan: readonly PlanPoint[] = []) {
  const { services, agent } = context;
  const task = services.tasks.require(taskId);
  const items = checklistOf(task.ledger);
  const refused: string[] = [];
  for (const [index, point] of plan.filter(({ text }) => text.trim()).entries()) {
    const item = items[index];
    if (!item || !point.for?.trim()) continue;
    try {
      const owner = readOwner(context, point.for);
      const isWithThem = item.taskId ? item.owner === owner : holderOf(task) === owner;
      if (!isWithThem) await services.tasks.handOverItem(taskId, item.id, owner, agent.id);
    } catch (error) {
      refused.push(`${item.id}: ${errorText(error)}`);
    }
  }
  return refused.length > 0 ? refused : undefined;
}
