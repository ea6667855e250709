import { dropUndefined } from '../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../common/errors.ts';
import type { Task } from '../../../common/records/task.ts';
import { checklistOf, maxSteps, type StepInput } from '../../../common/tasks/steps.ts';
import { holderOf } from '../../../common/tasks/task-state.ts';
import { quoted } from '../../../common/text/wording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { readOwner } from './read-arguments.ts';
import type { PlanPoint } from './task-arguments.ts';

export function checklistFrom(plan: readonly PlanPoint[]): StepInput[] {
  return plan.flatMap(({ text, done }) => (text ? dropUndefined({ text, done }) : []));
}

/** Points that nobody names stay as they are, with whatever somebody has done to them meanwhile. */
export function changedChecklist({ ledger }: Task, plan: readonly PlanPoint[]): StepInput[] {
  const steps: StepInput[] = checklistOf(ledger);
  const refuse = (why: string) => {
    const points = steps.map((step) => `${step.id}: ${step.done ? '✓ ' : ''}${step.text}`).join('\n');
    return throwBadRequest(`${why} Nothing was written. The points now:\n${points}`);
  };
  const placeOf = (id: string) => {
    const at = steps.findIndex((step) => step.id === id);
    return at < 0 ? refuse(`There is no point ${id}.`) : at;
  };
  if (plan.length === 0)
    refuse('Name what changes: { id, done: true } ticks a point, { id, gone: true } takes it out.');
  const called = (words: string | undefined) => (one: { text?: string }) => one.text?.trim() === words?.trim();
  const named = new Set<StepInput>();
  for (const { id, before, gone, text, done } of plan) {
    const alike = id === undefined ? steps.filter(called(text)) : [];
    if (alike.length > plan.filter(called(text)).length)
      refuse(`${alike.length} points say ${quoted(text ?? '', 80)}: name the one by its id.`);
    // Whoever sends the points as a whole has not seen what others have done to them since.
    const present = id === undefined ? alike.find((step) => !named.has(step)) : steps[placeOf(id)];
    if (present?.done && text && done === false)
      refuse(
        `${present.id} is ticked. Name only the points that change; { id: "${present.id}", done: false } opens it again.`,
      );
    if (!present && !text) throwBadRequest('A new point needs its text.');
    if (present && (gone || before)) steps.splice(steps.indexOf(present), 1);
    const step = { text: '', ...present, ...dropUndefined({ text, done }) };
    named.add(step);
    if (gone) continue;
    if (present && !before) steps[steps.indexOf(present)] = step;
    else steps.splice(before ? placeOf(before) : steps.length, 0, step);
  }
  if (steps.length > maxSteps) throwBadRequest(`A plan has at most ${maxSteps} points.`);
  return steps;
}

/** Hands over the points that name somebody. Gives a line for each that could not be; the task stands all the same. */
export async function handOverPoints(context: ToolContext, taskId: string, plan: readonly PlanPoint[] = []) {
  const { services, agent } = context;
  const task = services.tasks.require(taskId);
  const items = new Set(checklistOf(task.ledger));
  const refused: string[] = [];
  for (const point of plan) {
    const item = [...items].find(({ id, text }) => (point.id ? id === point.id : text === point.text?.trim()));
    if (!item) continue;
    // Two points may say the same, each for somebody else.
    items.delete(item);
    if (!point.for?.trim()) continue;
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
