import { holderOf } from '../../../../common/tasks/task-state.ts';
// A checklist item can be handed over as a task of its own; the item then follows that task.

import { OstrelError } from '../../../../common/errors.ts';
import { systemId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import type { ChecklistItem } from '../../../../common/records/task-ledger.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { Services } from '../../../services.ts';
import { createTaskFor } from '../changes/create-task.ts';
import { giveByWords } from '../giving/give-task.ts';
import { repeatedWords } from '../giving/repeated-words.ts';
import { parseWorkTarget } from '../giving/work-target.ts';
import { refuseOn, titleAndId } from '../texts.ts';

export async function handOverItem(
  services: Services,
  taskId: string,
  itemId: string,
  to: string,
  by: string,
): Promise<TaskView> {
  const source = services.tasks.require(taskId);
  if (isClosedStatus(source.status)) {
    refuseOn(taskId, 'conflict', 'This task is finished; its checklist stays as it is.');
  }
  const item = checklistOf(source.ledger).find(({ id }) => id === itemId);
  if (!item) throw new OstrelError('not_found', `Checklist item ${itemId} not found.`, { details: { taskId, itemId } });

  const task = taskForItem(services, source, item, to, by);
  // Written before anything is awaited, so that a second request finds this task and makes no other.
  patchItem(services, taskId, itemId, { owner: holderOf(task), taskId: task.id }, by);
  if (task.assigneeKind !== 'team') return task;
  const placed = (await services.tasks.placed(task.id)) ?? task;
  patchItem(services, taskId, itemId, { owner: holderOf(placed) }, by);
  return placed;
}

/** Ticks the item of a task that is done; that of a dropped one goes back on the list. */
export function followItemTask(services: Services, ended: Task): void {
  const made = ended.ledger.item;
  const source = made && services.tasks.repo.get(made.of);
  if (!source || isClosedStatus(source.status)) return;
  const items = checklistOf(source.ledger).filter(({ taskId }) => taskId === ended.id);
  const item = items.find(({ id }) => id === made.id) ?? items[0];
  const done = ended.status === 'done';
  if (!item || (done && item.done)) return;

  patchItem(services, source.id, item.id, done ? { done } : { done, owner: '', taskId: '' }, systemId);
  const step = `"${cutText(item.text, 80)}"`;
  const news = done ? `ticked ${step} – its task is done` : `${step} is back on the list – its task was dropped`;
  services.tasks.line(source, { text: `Checklist: ${news}` });
}

function taskForItem(services: Services, source: Task, item: ChecklistItem, to: string, by: string): TaskView {
  const running = item.taskId ? services.tasks.get(item.taskId) : undefined;
  if (running && !isClosedStatus(running.status)) {
    return holderOf(running) === to ? running : giveByWords(services, running, to, by, {});
  }
  // The item is handed over, not the title of "Only me" work.
  const named = source.private ? source.id : titleAndId(source, 120);
  const notes = `Checklist item of ${named}; when this is done, the item there is ticked.`;
  const input = { title: item.text, notes, createdBy: by, parentId: source.id };
  const repeats = { item: { of: source.id, id: item.id }, ...repeatedWords(services, source, by) };
  const staysPrivate = source.private && parseWorkTarget(to, by).kind === 'human';
  return createTaskFor(services, { ...input, repeats, private: staysPrivate }, to, {});
}

function patchItem(
  { tasks }: Services,
  taskId: string,
  itemId: string,
  patch: Partial<ChecklistItem>,
  by: string,
): void {
  const items = checklistOf(tasks.require(taskId).ledger);
  tasks.update(taskId, { checklist: items.map((item) => (item.id === itemId ? { ...item, ...patch } : item)) }, by);
}
