import { OstrelError } from '../../../common/errors.ts';
import { isCompanyRoom, systemId } from '../../../common/ids.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { agentNow } from '../../visibility/caller.ts';
import { seeToOwn, seeToShared } from '../taken-away/what-follows.ts';
import { readBlockFiles } from './files/block-files.ts';
import { chatFileIds, reclaimFiles } from './files/line-files.ts';
import { forgetChatWords } from './forget-words.ts';
import { takeBlockData } from './stores/chat-dependents.ts';

/**
 * Deletes a chat with its lines, also those that were to come. Its sub-chats and its tasks live on without it. With
 * `linesLater`, the caller deletes the lines and then the chat's row; what they show is gone already.
 */
export function removeChat(services: Services, chat: Conversation, { linesLater = false } = {}): void {
  refuseCompanyRoom(chat.id);
  const { db, chats } = services;
  db.tx(() => {
    for (const id of chats.conversationStore.subChatIds(chat.id)) {
      chats.update(id, { settings: { parentId: undefined } }, systemId);
    }
    seeToShared(services, 'chat', { chatId: chat.id, spaceId: chat.spaceId });
    deleteChat(services, chat, { linesLater });
  });
}

/** The chat with all that is kept about it, and what needed it on this PC. */
export function deleteChat(services: Services, chat: Conversation, { linesLater = false } = {}): void {
  const { conversationStore, messageStore } = services.chats;
  services.db.tx(() => {
    reclaimFiles(services, () => chatFileIds(services, chat));
    if (!linesLater) messageStore.unindexConversation(chat.id);
    const blockFiles = takeBlockData(services.db, chat.id);
    reclaimFiles(services, () => blockFiles.flatMap((stored) => readBlockFiles(stored).ids), 'mini-app files');
    forgetChatWords(services, chat);
    const lineIds = linesLater ? messageStore.deleteWithFiles(chat.id) : messageStore.idsIn(chat.id);
    // Other PCs delete them with the chat.
    new SyncUnits(services.db).letGo('messages', lineIds);
    if (linesLater) conversationStore.bury(chat.id);
    else conversationStore.delete(chat.id);
    seeToOwn(services, 'chat', { chatId: chat.id, by: agentNow() });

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
