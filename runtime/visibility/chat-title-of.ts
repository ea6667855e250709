import { chatTitleFor } from '../../common/chats/chat-title.ts';
import type { Services } from '../services.ts';
import { knownMemberName } from './member-names.ts';

type Needs = Pick<Services, 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>;

/** A chat's title as one viewer sees it; empty when there is none. */
export function chatTitleOf(services: Needs, chatId: string, viewerId: string): string {
  return chatTitlesOf(services, [chatId], viewerId).get(chatId) ?? '';
}

/** The same by chat id. Chats, members and tasks are read together, and each name once. */
export function chatTitlesOf(services: Needs, chatIds: readonly string[], viewerId: string): Map<string, string> {
  const { conversationStore } = services.chats;
  const [chats, members] = [conversationStore.getAll(chatIds), conversationStore.membersOf(chatIds)];
  const tasks = services.tasks.repo.titles(chatIds);
  const names = new Map<string, string | undefined>();
  const nameOf = (id: string) => {
    if (!names.has(id)) names.set(id, knownMemberName(services, id));
    return names.get(id);
  };
  return new Map(
    chatIds.map((id) => {
      const chat = chats.get(id);
      return [id, chat ? chatTitleFor(chat, members.get(id) ?? [], viewerId, nameOf, tasks.get(id)) : ''];
    }),
  );
}
