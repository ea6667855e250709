import { orderedPair } from '../../../common/chats/direct-pair.ts';
import { humanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { directChatIdOf } from '../chats/direct/open-direct-chat.ts';
import { chatsLeftByPerson } from './people-store.ts';

const saidSince = "SELECT 1 FROM messages WHERE conversation_id = ? AND created_at >= ? AND kind = 'text' LIMIT 1";

/**
 * Somebody who was away is in the chats again that they left with the company, and a one-to-one chat is one again. Its lines
 * of before are theirs, too; what was said there without them is not.
 */
export function rejoinChats(services: Services, { id, name }: Pick<Person, 'id' | 'name'>, since: number): void {
  const { db, chats, log } = services;
  for (const chatId of chatsLeftByPerson(db, id, since))
    guarded(log, 'a chat was not joined again', () => {
      chats.setMembers(chatId, { add: [id] }, humanId);
      const { settings, title, titleNamed } = chats.require(chatId);
      const [a, b, third] = chats.members(chatId).map(({ memberId }) => memberId);
      if (!settings.wasDirect || !a || !b || third || directChatIdOf(services, a, b)) return;
      const { wasDirect: _, ...rest } = settings;
      const history = db.get(saidSince, [chatId, since]) ? rest.history : 'full';
      chats.conversationStore.update({
        ...chats.require(chatId),
        title: titleNamed || title !== name ? title : '',
        settings: { ...rest, history, direct: true, directPair: orderedPair(a, b) },
      });
      chats.emitConversation(chatId);
    });
}
