import { humanId } from '../../../../common/ids.ts';
import { changeable, type Timing } from '../../../../common/methods/task-fields.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { checklistOf } from '../../../../common/tasks/steps.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { NewTask } from '../changes/create-task.ts';
import { repeatedWords } from '../giving/repeated-words.ts';
import { refuseOn, titleAndId } from '../texts.ts';
import { openQuestOf, questOf } from './quest-rules.ts';

/** A new task after the pattern of a finished one, its steps handed to the same owners. */
export async function runAgain(services: Services, taskId: string, by: string, title?: string): Promise<TaskView> {
  const old = services.tasks.require(taskId);
  if (!isClosedStatus(old.status))
    refuseOn(taskId, 'conflict', 'Only a finished task runs again; this one is still open.');
  const items = checklistOf(old.ledger);
  const input = {
    ...Object.fromEntries(Object.values(changeable).map((name) => [name, old[name]])),
    // Its time has passed.
    ...({ at: undefined, minutes: undefined } satisfies Timing),
    title: title?.trim() || old.title,
    kind: old.kind,
    files: old.files,
    quoted: old.ledger.quoted,
    createdBy: by,
    repeats: { again: old.id, ...repeatedWords(services, old, by) },
    ...privacyOf(services, old),
    parentId: openQuestOf(services, old)?.id,
    checklist: items.map(({ id, text, owner }) => ({ id, text, owner })),
  };
  const task = await services.tasks.createTo(input, old.assigneeId ?? humanId);

  for (const { id, owner, taskId: itemTaskId } of items) {
    if (!owner || !itemTaskId) continue;
    const handOver = () => services.tasks.handOverItem(task.id, id, owner, by);
    await guardedAsync(services.log, 'a checklist item was not handed over again', handOver, {
      taskId: task.id,
      itemId: id,
    });
  }
  services.tasks.line(task, { text: `Run again from ${titleAndId(old, 80)}` }, by);
  return services.tasks.requireView(task.id);
}

/** What keeps a task from colleagues keeps its copy from them: "Only me", its space, and the chat it came from. */
function privacyOf(services: Services, old: Task): Pick<NewTask, 'private' | 'spaceId' | 'origin'> {
  const inPrivateQuest = old.assigneeKind === 'human' && questOf(services, old)?.private;
  const origin = old.origin?.source.startsWith('chat:') ? old.origin : undefined;
  return { private: old.private || inPrivateQuest, spaceId: old.spaceId, origin };
}
