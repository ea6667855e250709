import { isHumanId } from '../../../../common/ids.ts';
import { wordings } from '../../../../common/methods/task-fields.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { recordChange } from '../../../../common/tasks/changes.ts';
import { isClosedStatus, isPaused } from '../../../../common/tasks/task-state.ts';
import { seeToReached } from '../../../org/taken-back/what-goes-back.ts';
import { hideQuotedNote } from '../../../org/task-rooms/quotes.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { keepValues } from '../../../tools/pipeline/keep-values.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { checkTodoWidget } from '../../schedules/timer-todos.ts';
import { tellChanged } from '../announcements/tell-changed.ts';
import { checkRev } from '../mutate-task.ts';
import { noteTyped } from '../own-texts.ts';
import { applyDependencies, validateDependencies } from '../structure/dependencies.ts';
import { checkPlace, checkQuestOpenFor } from '../structure/quest-rules.ts';
import { refuseOn } from '../texts.ts';
import { patchFields, patchLedger, patchStatus, type TaskPatch } from './task-patch.ts';

export function updateTask(services: Services, before: Task, given: TaskPatch, by: string, rev?: number): TaskView {
  const patch = withPreparedWidget(services, before, isHumanId(by) ? given : withValues(services, before, given), by);
  if (patch.status === 'open' && isPaused(before)) {
    checkRev(before, rev);
    return services.tasks.resume(before.id, by);
  }
  checkStatus(services, before, patch, by);
  const parentId = patch.parentId === undefined ? before.parentId : (patch.parentId ?? undefined);
  checkPlace(services, before, { kind: patch.kind ?? before.kind, parentId });
  const dependencies = patch.dependsOn && validateDependencies(services, before.id, parentId, patch.dependsOn);

  const actor = { id: by, name: memberDisplayName(services, by) };
  const edit = (task: Task, now: number) => {
    const moves = [patchFields(task, patch), patchLedger(task, patch), patchStatus(task, patch, actor, now)];
    if (dependencies) applyDependencies(services, task, dependencies, now);
    if (moves.includes(true)) task.ledger.movedAt = now;
    if (task.notes !== before.notes) task.ledger.notedBy = by;
    if (!patch.pasted) noteTyped(task, before);
    recordChange(task, before, by, 'update', now);
  };
  const after = hideQuotedNote(services, services.tasks.mutate(before.id, edit, rev));
  services.tasks.emit(after);
  if (after.parentId !== before.parentId) seeToReached(services, 'work', { before });
  tellChanged(services, before, after, by);
  return services.tasks.requireView(before.id);
}

/** An agent reads the task masked. */
function withValues(services: Services, task: Task, patch: TaskPatch): TaskPatch {
  const kept = { ...patch };
  for (const field of wordings) {
    const text = patch[field];
    if (text) kept[field] = keepValues(services, task[field] ?? '', text, `${field} of ${task.id}`).text;
  }
  return kept;
}

function withPreparedWidget(services: Services, task: Task, patch: TaskPatch, by: string): TaskPatch {
  if (!patch.widget || task.assigneeKind !== 'human') return patch;
  const { widget, at } = checkTodoWidget(patch.widget, services.clock.now(), by, personZone(services));
  return { ...patch, widget, at: patch.at === undefined ? at : patch.at };
}

function checkStatus(services: Services, task: Task, { status, waitingOn }: TaskPatch, by: string): void {
  if (status && isClosedStatus(task.status)) {
    if (status !== 'open' || !isHumanId(by)) {
      refuseOn(task.id, 'conflict', 'This task is finished; new work is a new task (tasks.add).');
    }
    if (isRequest(task)) refuseOn(task.id, 'conflict', 'This was answered. An agent that still needs it asks again.');
    checkQuestOpenFor(services, task);
  }
  if (status === 'waiting' && !waitingOn && task.status !== 'waiting') {
    refuseOn(task.id, 'bad_request', 'A wait says what it waits on (waitingOn).');
  }
}
