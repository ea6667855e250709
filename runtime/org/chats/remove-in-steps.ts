import type { Conversation } from '../../../common/records/conversation.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { MediaRepo } from '../../media/media-repo.ts';
import type { Services } from '../../services.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import { reclaimFiles } from './files/line-files.ts';
import { announceLinesGone, deleteChat, refuseCompanyRoom, removeChat } from './remove-chat.ts';

const removing = 'chats.removing';
const linesAtOnce = 200;

/**
 * Deletes a chat, without holding up everybody for a long one. Its words leave the search a few lines at a time; until
 * then it is otherwise whole. Then it is gone for all at once, and its lines follow. A start finishes what a kill cuts
 * off, and knows the chat alone: whatever else is wished with it is done before.
 */
export async function removeInSteps(services: Services, chat: Conversation): Promise<void> {
  const { id, lastSeq } = chat;
  const { db, kv, clock, chats } = services;
  refuseCompanyRoom(id);
  if (lastSeq <= linesAtOnce) return chats.remove(id);

  kv.set(removing, id, true, clock.now());
  for (let seq: number | undefined = 0; seq !== undefined; await nextRound()) {
    if (!db.isOpen) return;
    seq = chats.messageStore.unindexAfter(id, seq, linesAtOnce);
  }
  const stored = db.isOpen && chats.get(id);
  if (stored) removeChat(services, stored, { linesLater: true });
  await deleteLines(services, id);
}

/**
 * Deletes a chat that was removed on another PC, which also sees to the work and the chats that it leaves behind. It is
 * gone at once; the lines of a long one follow.
 */
export function removeLikeElsewhere(services: Services, chat: Conversation): void {
  const { id, lastSeq } = chat;
  const { db, kv, clock, log } = services;
  if (lastSeq <= linesAtOnce) {
    deleteChat(services, chat);
    return;
  }
  db.tx(() => {
    kv.set(removing, id, true, clock.now());
    deleteChat(services, chat, { linesLater: true });
    db.afterCommit(
      () => void guardedAsync(log, 'chat not deleted to the end', () => deleteLines(services, id), { id }),
    );
  });
}

/** At a start. */
export async function finishRemovals(services: Services): Promise<void> {
  for (const { key: id } of services.kv.list(removing)) {
    const chat = services.chats.get(id);
    const finish = () => (chat ? removeInSteps(services, chat) : deleteLines(services, id));
    await guardedAsync(services.log, 'chat not deleted to the end', finish, { id });
  }
}

async function deleteLines(services: Services, chatId: string): Promise<void> {
  const { db, kv, chats } = services;
  while (db.isOpen) {
    const ids = db.tx(() => {
      const some = chats.messageStore.deleteSome(chatId, linesAtOnce);
      new SyncUnits(db).letGo('messages', some);
      return some;
    });
    if (ids.length === 0) break;
    announceLinesGone(services, chatId, ids);
    await nextRound();
  }
  if (!db.isOpen) return;
  db.tx(() => {
    // The clean-up may have looked at them while the chat's row was there.
    reclaimFiles(services, () => new MediaRepo(db).fileIdsIn(chatId));
    chats.conversationStore.delete(chatId);
    kv.delete(removing, chatId);
  });
}
