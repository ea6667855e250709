import { computed } from '@preact/signals';
import { createContext } from 'preact';
import { useContext } from 'preact/hooks';
import { agentSpace, chatSpace, GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { route } from '../foundation/routes/router.ts';
import { tabByCommand } from './tabs/tab-order.ts';
import { lastSpace, shownTab, showTab, tabsOf } from './tabs/tab-store.ts';
import type { WorkspaceTab } from './tabs/workspace-tab.ts';

/** The space of the tab that a view belongs to. */
export const PaneSpace = createContext(GLOBAL_SPACE);

export function usePaneSpace(): string {
  return useContext(PaneSpace);
}

export interface PlacedTab {
  space: string;
  tab: WorkspaceTab;
}

/** There is one side pane. Beside a chat or an agent's page it holds the tabs of that, and then those that stay everywhere. */
export const paneSpaces = computed(() => {
  const chatId = currentChatId.value;
  const agentId = route.value.view === 'team' ? route.value.agentId : undefined;
  if (chatId) return [chatSpace(chatId), GLOBAL_SPACE];
  return agentId ? [agentSpace(agentId), GLOBAL_SPACE] : [GLOBAL_SPACE];
});

/** The space of the tab in front. */
export const frontSpace = computed(() => {
  const [first = GLOBAL_SPACE, ...others] = paneSpaces.value;
  const wanted = others.includes(lastSpace.value) ? [...others, first] : [first, ...others];
  return wanted.find((space) => tabsOf(space).length > 0) ?? GLOBAL_SPACE;
});

/** In the strip's order. */
export function paneTabs(): PlacedTab[] {
  return paneSpaces.value.flatMap((space) => tabsOf(space).map((tab) => ({ space, tab })));
}

/** The same thing may be open in both spaces. */
export function placedKey({ space, tab }: PlacedTab): string {
  return `${space} ${tab.id}`;
}

/** For "next-tab", "previous-tab" and "tab-1" to "tab-9". */
export function showByCommand(command: string): void {
  const tabs = paneTabs();
  const tab = shownTab(frontSpace.value);
  const wanted = tabByCommand(command, tabs.map(placedKey), tab && placedKey({ space: frontSpace.value, tab }));
  const next = tabs.find((one) => placedKey(one) === wanted);
  if (next) showTab(next.tab.id, next.space);
}
