import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isCompanyRoom, systemId } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { appAnchor } from '../../../common/tasks/app-anchor.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { chatTitleOf } from './chat-title-of.ts';
import { readBlockFiles } from './files/block-files.ts';
import { chatFileIds, reclaimFiles } from './files/line-files.ts';
import { forgetChatWords } from './forget-words.ts';
import { detachWakes, detachWork, takeBlockData } from './stores/chat-dependents.ts';

/**
 * Deletes a chat with its lines, also those that were to come. Its sub-chats and its tasks live on without it. With
 * `linesLater`, the caller deletes the lines and then the chat's row; what they show is gone already.
 */
export function removeChat(services: Services, chat: Conversation, { linesLater = false } = {}): void {
  refuseCompanyRoom(chat.id);
  const { db, chats, clock } = services;
  db.tx(() => {
    for (const id of chats.conversationStore.subChatIds(chat.id)) {
      chats.update(id, { settings: { parentId: undefined } }, systemId);
    }
    for (const { id, kind } of services.scheduler.list({ conversationId: chat.id })) {
      if (kind === 'message') services.scheduler.remove(id);
    }
    const name = isDirectChat(chat) ? '' : chat.title.trim() || chatTitleOf(services, chat.id, humanId);
    const { taskIds, scheduleIds } = detachWork(db, chat, name, clock.now());
    deleteChat(services, chat, { linesLater });
    db.afterCommit(() => {
      for (const id of scheduleIds) services.scheduler.emit(id);
      for (const taskId of taskIds) {
        guarded(services.log, 'detached task not re-emitted', () => announceDetached(services, taskId), { taskId });
      }
    });
  });
}

/** The chat alone, with all that is kept about it. */
export function deleteChat(services: Services, chat: Conversation, { linesLater = false } = {}): void {
  const { conversationStore, messageStore } = services.chats;
  services.db.tx(() => {
    reclaimFiles(services, () => chatFileIds(services, chat));
    if (!linesLater) messageStore.unindexConversation(chat.id);
    detachWakes(services.db, chat.id);
    const blockFiles = takeBlockData(services.db, chat.id);
    reclaimFiles(services, () => blockFiles.flatMap((stored) => readBlockFiles(stored).ids), 'mini-app files');
    forgetChatWords(services, chat);
    const lineIds = linesLater ? messageStore.deleteWithFiles(chat.id) : messageStore.idsIn(chat.id);
    // Other PCs delete them with the chat.
    new SyncUnits(services.db).drop('messages', lineIds);
    if (linesLater) conversationStore.bury(chat.id);
    else conversationStore.delete(chat.id);

    services.db.afterCommit(() => {
      services.bus.emit('conversation.removed', { id: chat.id });
      guarded(services.log, 'removed chat not taken back', () => services.turns.chatRemoved(chat.id));
      announceLinesGone(services, chat.id, lineIds);
    });
  });
}

export function announceLinesGone({ bus }: Services, conversationId: string, lineIds: string[]): void {
  for (const id of lineIds) bus.emit('message.removed', { id, conversationId, withChat: true });
}

export function refuseCompanyRoom(chatId: string): void {
  if (isCompanyRoom(chatId)) throw new OstrelError('forbidden', 'The default company room cannot be deleted.');
}

export function removeChatIfAny({ chats }: Services, chatId: string): void {
  if (chats.get(chatId)) chats.remove(chatId);
}

/** A mini-app to-do cannot be answered without its line. */
function announceDetached(services: Services, taskId: string): void {
  const task = services.tasks.get(taskId);
  if (!task) return;
  if (task.assigneeKind === 'human' && !isClosedStatus(task.status) && appAnchor(task.widget)) {
    services.tasks.finish(taskId, { status: 'dropped', summary: 'Its chat was deleted', quiet: true }, systemId);
  } else services.bus.emit('task.upserted', task);
}
