import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { humanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { chatsLeftByPerson } from '../../storage/people-store.ts';
import { directChatIdOf } from '../chats/direct/open-direct-chat.ts';
import { belongsInRoom } from '../task-rooms/room-members.ts';

/** Somebody who was away is in the chats again that they left with the company, and a one-to-one chat is one again. */
export function rejoinChats(services: Services, { id, name }: Pick<Person, 'id' | 'name'>, since: number): void {
  const { db, chats, log, tasks } = services;
  for (const chatId of chatsLeftByPerson(db, id, since))
    guarded(log, 'a chat was not joined again', () => {
      // Whoever comes into a task's room reads all of it, and their work went to others meanwhile.
      if (tasks.repo.get(chatId) && !belongsInRoom(services, chatId, id, since)) return;
      chats.setMembers(chatId, { add: [id] }, humanId);
      const chat = chats.require(chatId);
      const { wasDirect, ...rest } = chat.settings;
      const [a, b, third] = chats.members(chatId).map(({ memberId }) => memberId);
      if (!wasDirect || !a || !b || third || directChatIdOf(services, a, b)) return;
      chats.conversationStore.update({
        ...chat,
        title: chat.titleNamed || chat.title !== name ? chat.title : '',
        settings: { ...rest, direct: true, directPair: orderedPair(a, b) },
      });
      chats.emitConversation(chatId);
    });
}
