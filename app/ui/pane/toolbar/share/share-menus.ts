import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { chatList } from '../../../data/chats/chat-store.ts';
import { sendPageToChat } from '../../pointing/send-page.ts';
import { shownTab } from '../../tabs/tab-store.ts';
import { tabAddress } from '../../tabs/tab-titles.ts';
import { isHere } from '../../websites/websites-here.ts';
import { openOnSections } from './open-on.ts';
import { paneTargets } from './pane-targets.ts';
import { shareInChatSections } from './share-in-chat.ts';
import { refreshShares, shareWithSections } from './share-with.ts';
import { shareEntryOf } from './shared-entry.ts';

export const shareMenuNames = ['Open on', 'Share with', 'Share in chat'] as const;
export type ShareMenuName = (typeof shareMenuNames)[number];

/** The ways to give others the shown tab. One without sections does not apply to it. */
export function shareMenus(space: string): Record<ShareMenuName, MenuSection[]> {
  const tab = shownTab(space);
  const targets = paneTargets.items.value;
  return {
    'Open on': openOnSections(tab, targets, space),
    'Share with': shareWithSections(shareEntryOf(tab), targets),
    'Share in chat': shareInChatSections(
      tab ? tabAddress(tab) : '',
      space,
      chatList.value,
      isHere(tab) ? () => sendPageToChat(tab) : undefined,
    ),
  };
}

/** Before the menu opens, it learns what others have changed. */
export async function prepareShareMenu(name: ShareMenuName, space: string): Promise<void> {
  const entry = shareEntryOf(shownTab(space));
  if (name === 'Share with' && entry) await refreshShares(entry);
}
