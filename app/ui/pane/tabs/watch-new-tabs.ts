import { effect } from '@preact/signals';
import { chatSpace, GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { together } from '../../controls/listen.ts';
import { chatAreaOpen, chatsWithArea } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatsWithNewTabs, workspaceHasNewTab, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { workspaceOpen } from '../../frame/desktop/frame-layout.ts';
import { keepTabs } from './keep-tabs.ts';
import { tabsOf, workspaceReady, workspaceTabs } from './tab-store.ts';

const seenKey = 'ot.workspaceSeen';

const paneOpen = () => (compactLayout.value ? workspaceSheetOpen : workspaceOpen).value;

/** When an agent last put a tab into the pane. */
const lastPut = () => Math.max(...tabsOf(GLOBAL_SPACE).map(({ by }) => Number(by?.at) || 0), 0);

/** Marks the pane that an agent opened a tab in while the person had it closed, or was away. */
export function watchNewTabs(): () => void {
  keepTabs();
  let known: Set<string> | undefined;
  return together(
    effect(() => {
      if (!paneOpen()) return;
      workspaceHasNewTab.value = false;
      if (workspaceReady.value) writeLocal(seenKey, String(lastPut()));
    }),
    effect(() => {
      const unseen = chatsWithNewTabs.value.filter((id) => !chatsWithArea.value.includes(id));
      if (unseen.length < chatsWithNewTabs.value.length) chatsWithNewTabs.value = unseen;
    }),
    effect(() => {
      if (!workspaceReady.value) return;
      const before = known;
      const byAgents = Object.keys(workspaceTabs.value).flatMap((space) =>
        tabsOf(space).flatMap((tab) => (tab.by ? { space, key: `${space} ${tab.id} ${tab.by.at}` } : [])),
      );
      known = new Set(byAgents.map(({ key }) => key));
      if (!before) {
        if (!paneOpen() && lastPut() > Number(readLocal(seenKey) ?? 0)) workspaceHasNewTab.value = true;
        return;
      }
      const places = byAgents.flatMap(({ space, key }) => (before.has(key) ? [] : space));
      markNewTabs(places);
    }),
  );
}

function markNewTabs(places: readonly string[]): void {
  const chatId = activeChatId.peek();
  if (places.includes(GLOBAL_SPACE) && !paneOpen()) workspaceHasNewTab.value = true;
  if (chatId && places.includes(chatSpace(chatId)) && !chatAreaOpen.peek()) {
    chatsWithNewTabs.value = [...chatsWithNewTabs.peek(), chatId];
  }
}
