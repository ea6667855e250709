import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { releaseDependents } from '../../tasks/work/structure/release-dependents.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { detachNotes, detachTasks } from '../chats/stores/chat-dependents.ts';

/** They live on without their chat. */
export function keepTasks(services: Services, { chatId, spaceId }: { chatId: string; spaceId?: string }): void {
  const { db, clock, log, bus } = services;
  const kept = detachTasks(db, chatId, spaceId, clock.now()).flatMap((taskId) => services.tasks.get(taskId) ?? []);
  for (const task of kept) {
    if (isLostQuestion(task)) guarded(log, 'question of a removed chat not ended', () => endQuestion(services, task));
    else db.afterCommit(() => bus.emit('task.upserted', task));
  }
}

/** A mini-app to-do cannot be answered without its line. */
function isLostQuestion({ assigneeKind, status, widget }: Task): boolean {
  return assigneeKind === 'human' && !isClosedStatus(status) && appAnchor(widget) !== undefined;
}

function endQuestion({ tasks }: Services, { id }: Task): void {
  tasks.finish(id, { status: 'dropped', summary: 'Its chat was deleted', quiet: true }, systemId);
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
