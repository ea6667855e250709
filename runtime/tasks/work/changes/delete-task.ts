import { dropUndefined } from '../../../../common/columns.ts';
import type { Task } from '../../../../common/records/task.ts';
import { releaseBlockFiles } from '../../../org/chats/files/block-files.ts';
import { seeToOwn, seeToShared } from '../../../org/taken-away/what-follows.ts';
import { seeToReached } from '../../../org/taken-back/what-goes-back.ts';
import type { Services } from '../../../services.ts';
import { afterWrite } from '../after-write.ts';

/** A quest takes its to-dos with it. */
export function deleteTask(services: Services, task: Task, by: string): void {
  const { db, tasks, bus } = services;
  const gone = [task, ...tasks.repo.children(task.id)];
  const forEach = (step: (work: Task) => unknown) => {
    for (const work of gone) afterWrite(services, work, () => step(work));
  };
  db.tx(() => {
    tasks.repo.delete(task.id);
    forEach(({ id }) => tasks.verifier.forget(id));
    forEach(({ widget }) => releaseBlockFiles(services, widget));
    for (const work of gone) seeToOwn(services, 'task', { task: work, by });
    for (const work of gone) seeToShared(services, 'task', { task: work, by });
    if (task.parentId) seeToReached(services, 'work', { before: task });
    db.afterCommit(() => {
      for (const { id, conversationId } of gone) bus.emit('task.removed', dropUndefined({ id, conversationId }));
    });
    tasks.emitStored(task.parentId);
  });
}
