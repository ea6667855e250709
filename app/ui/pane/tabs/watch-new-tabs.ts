import { effect, untracked } from '@preact/signals';
import { chatSpace, GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { together } from '../../controls/listen.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { chatAreaOpen, chatsWithArea } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatsWithNewTabs, workspaceHasNewTab, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { workspaceOpen } from '../../frame/desktop/frame-layout.ts';
import { keepTabs } from './keep-tabs.ts';
import { revealPane } from './open-pane.ts';
import { tabsOf, workspaceReady, workspaceTabs } from './tab-store.ts';
import { tabTitle } from './tab-titles.ts';
import type { WorkspaceTab } from './workspace-tab.ts';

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
        tabsOf(space).flatMap((tab) => (tab.by ? { space, tab, key: `${space} ${tab.id} ${tab.by.at}` } : [])),
      );
      known = new Set(byAgents.map(({ key }) => key));
      untracked(() => {
        // The tabs may be read only a while after the page began.
        const isNew = (key: string, at = 0) => (before ? !before.has(key) : at > performance.timeOrigin);
        markNewTabs(byAgents.filter(({ key, tab }) => isNew(key, tab.by?.at)));
        if (!before && !paneOpen() && lastPut() > Number(readLocal(seenKey) ?? 0)) workspaceHasNewTab.value = true;
      });
    }),
  );
}

function markNewTabs(added: readonly { space: string; tab: WorkspaceTab }[]): void {
  const chatId = activeChatId.value;
  const inPane = added.filter(({ space }) => space === GLOBAL_SPACE);
  if (inPane.length > 0 && !paneOpen()) {
    workspaceHasNewTab.value = true;
    // A phone shows no mark within a chat.
    const browser = inPane.find(({ tab }) => tab.kind === 'agent')?.tab;
    const action = { label: 'Open', run: () => revealPane(GLOBAL_SPACE) };
    if (browser)
      showToast({ title: `${tabTitle(browser)} is in your side pane`, action, tag: 'shown-browser' }, 15_000);
  }
  if (chatId && added.some(({ space }) => space === chatSpace(chatId)) && !chatAreaOpen.value) {
    chatsWithNewTabs.value = [...chatsWithNewTabs.value, chatId];
  }
}
