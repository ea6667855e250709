import { setFields } from '../../../../common/columns.ts';
import { isPersonId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { applyUndo, changeToUndo } from '../../../../common/tasks/changes.ts';
import { isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { followUndo } from '../../../org/taken-back/undone-change.ts';
import { seeToReached } from '../../../org/taken-back/what-goes-back.ts';
import { hideQuotedNote } from '../../../org/task-rooms/quotes.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { afterWrite } from '../after-write.ts';
import { tellChanged } from '../announcements/tell-changed.ts';
import { tellFinished } from '../announcements/tell-finished.ts';
import { releaseFormerOwner, tellNewOwner } from '../giving/owner-change.ts';
import { checkPlace, checkQuestOpenFor } from '../structure/quest-rules.ts';
import { refuseOn } from '../texts.ts';

/** Members take back only what they did themselves. */
export function undoChange(services: Services, before: Task, by: string, changeId?: string): void {
  const isMember = isPersonId(by) && services.people.repo.get(by)?.role !== 'ceo';
  const change = changeToUndo(before, services.clock.now(), { id: changeId, by: isMember ? by : undefined });
  if (!change) refuseOn(before.id, 'not_found', 'There is nothing to undo here (a change can be undone for 24 hours).');
  const wasClosed = isClosedStatus(before.status);
  if (wasClosed && change.before.status && !isClosedStatus(change.before.status)) checkQuestOpenFor(services, before);

  const undone = services.tasks.mutate(before.id, (task, now) => {
    applyUndo(task, change, by, memberDisplayName(services, by), now);
    if (isRequest(before)) closeAgain(task, before);
    // The quest it came from may be closed or gone by now, or the task may have become a quest itself.
    checkPlace(services, before, task);
  });
  const after = hideQuotedNote(services, undone);
  services.tasks.emit(after);
  afterWrite(services, after, () => followUndo(services, before, after, change, by));

  if (!wasClosed && isClosedStatus(after.status)) tellFinished(services, after, by);
  else tellChanged(services, before, after, by);
  seeToReached(services, 'work', { before });
  if (change.kind === 'give' && !isClosedStatus(after.status)) {
    afterWrite(
      services,
      after,
      () => releaseFormerOwner(services, before, after, by),
      () => tellNewOwner(services, after, by),
    );
  }
}

/** The step that was asked about has run or is over, so nobody waits for another answer. */
function closeAgain(task: Task, { status, completedAt, result }: Task): void {
  const summary = 'Taken back: agents ask again';
  setFields(task, { status, completedAt, result: result && { ...result, summary, answer: { choice: 'once' } } });
}
