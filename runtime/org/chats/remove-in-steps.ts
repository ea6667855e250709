import { setImmediate as nextRound } from 'node:timers/promises';
import type { Conversation } from '../../../common/records/conversation.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { refuseCompanyRoom } from './remove-chat.ts';

const removing = 'chats.removing';
const linesAtOnce = 200;

/**
 * Deletes a chat, without holding up everybody for a long one: its words leave the search a few lines at a time. Up to
 * the last step, which is short, the chat is otherwise whole. What a kill cuts off, the next start finishes.
 */
export async function removeInSteps(services: Services, { id, lastSeq }: Conversation): Promise<void> {
  const { db, kv, clock, chats } = services;
  refuseCompanyRoom(id);
  if (lastSeq > linesAtOnce) {
    kv.set(removing, id, true, clock.now());
    let seq: number | undefined = 0;
    while (seq !== undefined) {
      seq = chats.messageStore.unindexAfter(id, seq, linesAtOnce);
      await nextRound();
      if (!db.isOpen) return;
    }
  }
  db.tx(() => {
    if (chats.get(id)) chats.remove(id);
    kv.delete(removing, id);
  });
}

export async function finishRemovals(services: Services): Promise<void> {
  for (const { key: id } of services.kv.list(removing)) {
    const finish = async () => {
      const chat = services.chats.get(id);
      if (chat) await removeInSteps(services, chat);
      else services.kv.delete(removing, id);
    };
    await guardedAsync(services.log, 'chat not deleted to the end', finish, { id });
  }
}
