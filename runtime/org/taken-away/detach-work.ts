import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { releaseDependents } from '../../tasks/work/structure/release-dependents.ts';
import { chatTitleOf } from '../chats/chat-title-of.ts';
import { detachNotes, detachTasks } from '../chats/stores/chat-dependents.ts';

/** They live on without their chat. */
export function keepTasks(services: Services, { chatId, spaceId }: { chatId: string; spaceId?: string }): void {
  const { db, clock, log } = services;
  const taskIds = detachTasks(db, chatId, spaceId, clock.now());
  db.afterCommit(() => {
    for (const taskId of taskIds)
      guarded(log, 'detached task not re-emitted', () => announceDetached(services, taskId), { taskId });
  });
}

/** A mini-app to-do cannot be answered without its line. */
function announceDetached(services: Services, taskId: string): void {
  const task = services.tasks.get(taskId);
  if (!task) return;
  if (task.assigneeKind === 'human' && !isClosedStatus(task.status) && appAnchor(task.widget)) {
    services.tasks.finish(taskId, { status: 'dropped', summary: 'Its chat was deleted', quiet: true }, systemId);
  } else services.bus.emit('task.upserted', task);
}

/** They come without it. */
export function keepNotes(services: Services, { chatId }: { chatId: string }): void {
  const { db, scheduler, chats } = services;
  const chat = chats.require(chatId);
  const name = isDirectChat(chat) ? '' : chat.title.trim() || chatTitleOf(services, chatId, humanId);
  const ids = detachNotes(db, chatId, name);
  db.afterCommit(() => {
    for (const id of ids) scheduler.emit(id);
  });
}

/** What waited behind it. Its room goes with it. */
export function releaseWork(services: Services, { task }: { task: Task }): void {
  releaseDependents(services, task, 'removed');
  if (services.chats.get(task.id)) services.chats.remove(task.id);
}
