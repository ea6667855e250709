import { chatTitleFor } from '../../common/chats/chat-title.ts';
import type { Services } from '../services.ts';
import { knownMemberName } from './member-names.ts';

/** A chat's title as one viewer sees it; empty when there is none. A task's room goes by the task. */
export function chatTitleOf(
  services: Pick<Services, 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>,
  chatId: string,
  viewerId: string,
): string {
  const chat = services.chats.get(chatId);
  if (!chat) return '';
  const task = chat.title.trim() || chat.settings.direct ? undefined : services.tasks.repo.get(chatId);
  if (task) return task.title;
  return chatTitleFor(chat, services.chats.members(chatId), viewerId, (id) => knownMemberName(services, id));
}

/** The same by chat id. Chats and members are read together, and each name once. */
export function chatTitlesOf(
  services: Pick<Services, 'settings' | 'agents' | 'chats' | 'people'>,
  chatIds: readonly string[],
  viewerId: string,
): Map<string, string> {
  const { conversationStore } = services.chats;
  const [chats, members] = [conversationStore.getAll(chatIds), conversationStore.membersOf(chatIds)];
  const names = new Map<string, string | undefined>();
  const nameOf = (id: string) => {
    if (!names.has(id)) names.set(id, knownMemberName(services, id));
    return names.get(id);
  };
  return new Map(
    chatIds.map((id) => {
      const chat = chats.get(id);
      return [id, chat ? chatTitleFor(chat, members.get(id) ?? [], viewerId, nameOf) : ''];
    }),
  );
}
