import { openFollowingMenu } from '../../controls/menus/open-following-menu.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { chatNames } from '../../data/namesakes.ts';
import { chatGroup, sortChats } from '../chat-list/chat-groups.ts';
import { updateChat } from './change-chat.ts';

const putUnderShown = 8;

/** The tree has two levels: a chat with sub-chats stays at the top, and a sub-chat takes none. */
export function parentCandidates(chat: Chat, chats: readonly Chat[]): Chat[] {
  const group = chatGroup(chat);
  if (!group || chats.some(({ task, settings }) => !task && settings.parentId === chat.id)) return [];
  return sortChats(
    chats.filter((other) => other.id !== chat.id && !other.settings.parentId && chatGroup(other) === group),
    chatTitle,
  );
}

export function showPutUnderMenu(chat: Chat): void {
  const items = [...chatNames(parentCandidates(chat, chatList.peek()))].map(([id, label]) => ({
    label,
    onSelect: () => moveChatUnder(chat, id),
  }));
  const rest = items.splice(putUnderShown).sort((a, b) => a.label.localeCompare(b.label));
  openFollowingMenu([
    { title: 'Put under', items },
    { title: 'All chats', items: rest },
  ]);
}

export function moveChatUnder(chat: Chat, parentId: string | null): Promise<boolean> {
  return updateChat(chat, { settings: { parentId } }, 'Could not move the chat');
}
