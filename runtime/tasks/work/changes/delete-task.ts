import { dropUndefined } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import { releaseBlockFiles } from '../../../org/chats/files/block-files.ts';
import { removeChatIfAny } from '../../../org/chats/remove-chat.ts';
import type { Services } from '../../../services.ts';
import { afterWrite } from '../after-write.ts';
import { releaseDependents } from '../structure/release-dependents.ts';
import { stopTaskTurns } from '../taken/stop-task-turns.ts';

/** A quest takes its to-dos with it. */
export function deleteTask(services: Services, task: Task, by: string): void {
  const gone = [task, ...services.tasks.repo.children(task.id)];
  services.tasks.repo.delete(task.id);

  const forEach = (step: (work: Task) => unknown) => {
    for (const work of gone) afterWrite(services, work, () => step(work));
  };
  forEach(({ id }) => services.tasks.verifier.forget(id));
  forEach(({ id }) => services.wakes.cancelTask(id));
  forEach(({ id }) =>
    services.scheduler.list({ taskId: id }).map((schedule) => services.scheduler.remove(schedule.id)),
  );
  forEach(({ widget }) => releaseBlockFiles(services, widget));
  forEach((work) => stopTaskTurns(services, work, by));
  forEach((work) => releaseDependents(services, work, 'removed'));
  forEach(({ id }) => removeChatIfAny(services, id));

  services.db.afterCommit(() => {
    for (const { id, conversationId } of gone) services.bus.emit('task.removed', dropUndefined({ id, conversationId }));
  });
  services.tasks.emitStored(task.parentId);
}
