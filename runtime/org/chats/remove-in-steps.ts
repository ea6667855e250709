import type { Conversation } from '../../../common/records/conversation.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { MediaRepo } from '../../media/media-repo.ts';
import type { Services } from '../../services.ts';
import { reclaimFiles } from './files/line-files.ts';
import { announceLinesGone, refuseCompanyRoom, removeChat } from './remove-chat.ts';

const removing = 'chats.removing';
const linesAtOnce = 200;

/**
 * Deletes a chat, without holding up everybody for a long one. Its words leave the search a few lines at a time; until
 * then it is otherwise whole. Then it is gone for all at once, and its lines follow. A start finishes what a kill cuts
 * off.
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
    const ids = chats.messageStore.deleteSome(chatId, linesAtOnce);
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
