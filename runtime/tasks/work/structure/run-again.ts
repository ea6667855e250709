import { humanId } from '../../../../common/ids.ts';
import type { TaskView } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../server/services.ts';
import { guardedAsync } from '../../../storage/log/log.ts';
import { refuseOn, titleAndId } from '../texts.ts';
import { openQuestOf } from './quest-rules.ts';

/** A new task after the pattern of a finished one, its steps handed to the same owners. */
export async function runAgain(s: Services, taskId: string, by: string, title?: string): Promise<TaskView> {
  const old = s.tasks.require(taskId);
  if (!isClosedStatus(old.status))
    refuseOn(taskId, 'conflict', 'Only a finished task runs again; this one is still open.');
  const items = checklistOf(old.ledger);
  const { notes, kind, doneWhen, priority } = old;
  const input = {
    title: title?.trim() || old.title,
    notes,
    kind,
    doneWhen,
    priority,
    createdBy: by,
    again: old.id,
    parentId: openQuestOf(s, old)?.id,
    checklist: items.map(({ id, text, owner }) => ({ id, text, owner })),
  };
  const task = await s.tasks.createTo(input, old.assigneeId ?? humanId);

  for (const { id, owner, taskId: itemTaskId } of items) {
    if (!owner || !itemTaskId) continue;
    const handOver = () => s.tasks.handOverItem(task.id, id, owner, by);
    await guardedAsync(s.log, 'a checklist item was not handed over again', handOver, { taskId: task.id, itemId: id });
  }
  s.tasks.line(task, { text: `Run again from ${titleAndId(old, 80)}` }, by);
  return s.tasks.requireView(task.id);
}
