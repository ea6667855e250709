import { dropUndefined } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import { releaseBlockFiles } from '../../../org/chats/files/block-files.ts';
import { removeChatIfAny } from '../../../org/chats/remove-chat.ts';
import type { Services } from '../../../server/services.ts';
import { afterWrite } from '../after-write.ts';
import { releaseDependents } from '../structure/release-dependents.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';

/** A quest takes its to-dos with it; they get no event of their own. */
export function deleteTask(s: Services, task: Task, by: string): void {
  const gone = [task, ...s.tasks.repo.children(task.id)];
  s.tasks.repo.delete(task.id);

  const forEach = (step: (work: Task) => unknown) => {
    for (const work of gone) afterWrite(s, work, () => step(work));
  };
  forEach(({ id }) => s.tasks.verifier.forget(id));
  forEach(({ id }) => s.wakes.cancelTask(id));
  forEach(({ id }) => s.scheduler.list({ taskId: id }).map((schedule) => s.scheduler.remove(schedule.id)));
  forEach(({ widget }) => releaseBlockFiles(s, widget));
  forEach((work) => stopTaskTurns(s, work, by));
  forEach((work) => releaseDependents(s, work, 'removed'));
  forEach(({ id }) => removeChatIfAny(s, id));

  const { id, conversationId } = task;
  s.db.afterCommit(() => s.bus.emit('task.removed', dropUndefined({ id, conversationId })));
  s.tasks.emitStored(task.parentId);
}
