import { dropUndefined, setFields } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isPersonId } from '../../../common/ids.ts';
import { wordings } from '../../../common/methods/task-fields.ts';
import type { Task, TaskStatus } from '../../../common/records/task.ts';
import { checklistOf } from '../../../common/tasks/steps.ts';
import { isClosedStatus, lastMoved } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { colleaguesNow, homeNow } from '../../visibility/turn-now.ts';
import { markRungWhenPast } from '../schedules/timer-todos.ts';
import { refuseOn } from './texts.ts';

const maxHad = 20;

type Nothing = ReturnType<typeof setFields>;
/** Changes `draft` in place; a field set to undefined is removed. The compiler refuses new fields that are given back instead. */
export type TaskEdit = (draft: Task, now: number) => Nothing | undefined;

export function mutateTask({ tasks, clock }: Services, id: string, edit: TaskEdit, rev?: number): Task {
  const stored = tasks.require(id);
  checkRev(stored, rev);
  const now = clock.now();
  const draft = structuredClone(stored);
  edit(draft, now);
  noteWhoseWords(stored, draft);
  noteWhoHadIt(stored, draft);
  const task: Task = dropUndefined({ ...draft, rev: stored.rev + 1, updatedAt: now });
  markRungWhenPast(task, stored, now);
  if (!tasks.repo.save(task, stored.rev)) refuseStale({ taskId: id });
  return task;
}

/**
 * The owner gave on what stood there then: whoever words it anew speaks for themselves. What the task waits on is told to
 * its agent too, but only as long as it waits.
 */
function noteWhoseWords(before: Task, draft: Task): void {
  const { waitingOn } = draft;
  if (waitingOn) {
    const isSame = waitingOn.why === before.waitingOn?.why;
    const writers = isSame ? before.waitingOn?.behind : colleaguesNow();
    // A wait that an undo brings back names them itself.
    const behind = [...new Set([...(waitingOn.behind ?? []), ...(writers ?? [])])];
    setFields(waitingOn, { behind: behind.length > 0 ? behind : undefined });
  }
  const known = wordsOf(before);
  if (!wordsOf(draft).some((text) => text && !known.includes(text))) return;
  const [people, toldAtHome] = [colleaguesNow(), homeNow()];
  if (people.length > 0) draft.ledger.behind = [...new Set([...(draft.ledger.behind ?? []), ...people])];
  if (toldAtHome) draft.ledger.toldAtHome = toldAtHome;
}

/** For good: a colleague's PC may be off for months before it says that they have done the task. */
function noteWhoHadIt({ assigneeId }: Task, draft: Task): void {
  if (assigneeId === undefined || assigneeId === draft.assigneeId || !isPersonId(assigneeId)) return;
  const others = draft.ledger.had?.filter((id) => id !== assigneeId) ?? [];
  draft.ledger.had = [...others, assigneeId].slice(-maxHad);
}

function wordsOf(task: Task): unknown[] {
  return [...wordings.map((name) => task[name]), ...checklistOf(task.ledger).map(({ text }) => text)];
}

export function checkRev(task: Task, rev: number | undefined): void {
  if (rev !== undefined && rev !== task.rev) refuseStale({ taskId: task.id, rev: task.rev });
}

/** What was pressed without a link undoes nothing: somebody may have ended the task meanwhile, reopened or changed it. */
export function checkMoved(task: Task, status: TaskStatus, movedAt: number | undefined): void {
  if (movedAt === undefined || (isClosedStatus(task.status) ? task.status === status : lastMoved(task) === movedAt))
    return;
  const became = isClosedStatus(task.status) ? `is ${task.status} already` : 'was changed meanwhile and is still open';
  refuseOn(task.id, 'conflict', `“${task.title}” ${became}.`);
}

function refuseStale(details: { taskId: string; rev?: number }): never {
  throw new OstrelError('conflict', 'The task changed meanwhile. Reload and try again.', { details });
}
