import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { humanId } from '../../../common/ids.ts';
import type { Stay } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { chatsLeftByPerson } from '../../storage/people-store.ts';
import { directChatIdOf } from '../chats/direct/open-direct-chat.ts';

/**
 * Somebody who was away is in the chats again that they left with the company, and a one-to-one chat is one again. Its lines
 * of before are theirs, too; what was said there without them is not.
 */
export function rejoinChats(services: Services, { id, name }: Pick<Person, 'id' | 'name'>, since: number): void {
  const { db, chats, log } = services;
  for (const chatId of chatsLeftByPerson(db, id, since))
    guarded(log, 'a chat was not joined again', () => {
      const { joinedAt = 0, leftAt = 0 } = chats.conversationStore.member(chatId, id) ?? {};
      chats.setMembers(chatId, { add: [id] }, humanId);
      const chat = chats.require(chatId);
      const { wasDirect, ...rest } = chat.settings;
      const stays = { ...rest.stays, [id]: [...(rest.stays?.[id] ?? []), [joinedAt, leftAt] as Stay] };
      const [a, b, third] = chats.members(chatId).map(({ memberId }) => memberId);
      const isDirect = wasDirect && a && b && !third && !directChatIdOf(services, a, b);
      chats.conversationStore.update({
        ...chat,
        title: !isDirect || chat.titleNamed || chat.title !== name ? chat.title : '',
        settings: isDirect
          ? { ...rest, stays, direct: true, directPair: orderedPair(a, b) }
          : { ...chat.settings, stays },
      });
      chats.emitConversation(chatId);
    });
}
