import { chatSpace } from '../../../../../common/records/side-tabs.ts';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { compareChatRecency } from '../../../conversation/chat-list/chat-groups.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { chatNames } from '../../../data/namesakes.ts';
import { openWebsite } from '../../tabs/open-website.ts';

const mostChats = 6;

/** `sendPage` puts the page into the open chat's message; below it, the chats beside which it can be opened as a tab. */
export function shareInChatSections(
  url: string,
  space: string,
  chats: readonly Chat[],
  sendPage?: () => unknown,
): MenuSection[] {
  if (!url) return [];
  const recent = recentChats(chats, space);
  const names = chatNames(recent);
  const items = recent.map((chat) => ({
    label: names.get(chat.id) ?? '',
    onSelect: () => openInChatArea(url, chat),
  }));
  const sections = [
    { items: sendPage ? [{ label: 'Add page to message', onSelect: sendPage }] : [] },
    { title: 'Open as a tab in', items },
  ];
  return sections.filter((section) => section.items.length > 0);
}

function recentChats(chats: readonly Chat[], space: string): Chat[] {
  return chats
    .filter(({ id, archivedAt, settings, task }) => {
      const isListed = !archivedAt && !settings.system && !settings.hiddenFromList && !task;
      return isListed && chatSpace(id) !== space;
    })
    .sort(compareChatRecency)
    .slice(0, mostChats);
}

async function openInChatArea(url: string, chat: Chat): Promise<void> {
  await runOrNotify(() => {
    openWebsite(url, { space: chatSpace(chat.id) });
    showToast({ title: `Shared in ${chatTitle(chat)}` }, 2000);
  }, 'Could not share that page');
}
