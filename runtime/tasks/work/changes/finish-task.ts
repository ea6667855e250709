import { dropUndefined, setFields } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isHumanId, systemId } from '../../../../common/ids.ts';
import type { Task, TaskResult } from '../../../../common/records/task.ts';
import { recordChange } from '../../../../common/tasks/changes.ts';
import { assigneeOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { colleaguesNow } from '../../../visibility/turn-now.ts';
import { afterWrite } from '../after-write.ts';
import { tellFinished } from '../announcements/tell-finished.ts';
import { takeUpComments } from '../giving/leave-work.ts';
import { openTodosOf } from '../structure/quest-todos.ts';
import { refusePrivateWork } from '../texts.ts';

/** What stands there when somebody only ticks a to-do off. */
const plainEnding = /^(?:done|dropped)\.?$/i;

export interface FinishInput
  extends Partial<Pick<TaskResult, 'evidence' | 'alsoHandled' | 'followUps' | 'answer' | 'said' | 'runId' | 'quiet'>> {
  status: 'done' | 'dropped';
  summary: string;
  /** A to-do that repeats ends for good. */
  repeatsNoMore?: true;
}

/** Finished work stays as it is. */
export function finishTask(services: Services, before: Task, input: FinishInput, by: string): void {
  if (isClosedStatus(before.status)) return;
  if (!input.summary.trim()) throw new OstrelError('bad_request', 'Finishing a task needs a summary.');
  if (!isHumanId(by) && by !== systemId) checkNotPrivate(services, before);

  const result = resultOf(services, before, input, by);
  const finished = services.tasks.mutate(before.id, (task, now) => {
    setFields(task, { status: input.status, result, completedAt: now, waitingOn: undefined });
    delete task.ledger.typedOn;
    if (input.repeatsNoMore) delete task.widget?.repeat;
    recordChange(task, before, by, 'finish', now);
  });
  services.tasks.emit(finished);
  // A turn may finish it that was begun before the pause.
  afterWrite(services, finished, () => takeUpComments(services, before));
  tellFinished(services, finished, by);
}

export function checkNotPrivate(services: Pick<Services, 'tasks'>, task: Task): void {
  if (task.private) refusePrivateWork(task);
  const held = openTodosOf(services, task).find((todo) => todo.private);
  if (held) refusePrivateWork(held, `This quest still holds "${held.title}", which is`);
}

function resultOf(services: Services, task: Task, input: FinishInput, by: string): TaskResult {
  const { evidence = [], alsoHandled, followUps, answer, said, runId } = input;
  const people = colleaguesNow();
  const byAnother = input.status === 'dropped' && ![assigneeOf(task), humanId, systemId].includes(by);
  return dropUndefined<TaskResult>({
    summary: `${byAnother ? `Dropped by ${memberDisplayName(services, by)}: ` : ''}${input.summary.trim()}`,
    evidence,
    verification: isHumanId(by) ? 'reported_by_human' : 'claimed_by_agent',
    alsoHandled: alsoHandled?.length ? alsoHandled : undefined,
    followUps: followUps?.length ? followUps : undefined,
    answer,
    said,
    runId,
    quiet: input.quiet || undefined,
    behind: people.length > 0 && !plainEnding.test(input.summary.trim()) ? [...people] : undefined,
  });
}
