import { effect, untracked } from '@preact/signals';
import { chatOfSpace, chatSpace, GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { together } from '../../controls/listen.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { chatAreaOpen } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatsWithNewTabs, workspaceHasNewTab, workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';
import { paneFilled, paneFilledKey, workspaceOpen } from '../../frame/desktop/frame-layout.ts';
import { paneSpaces, paneTabs } from '../pane-space.ts';
import { writesInPane } from '../websites/where-hands-are.ts';
import { keepTabs } from './keep-tabs.ts';
import { revealPane } from './open-pane.ts';
import { lastSpace, shownTabId, tabsOf, workspaceReady, workspaceTabs } from './tab-store.ts';
import { tabTitle } from './tab-titles.ts';
import type { WorkspaceTab } from './workspace-tab.ts';

const seenKey = 'ot.workspaceSeen';

/** The person has the tabs of this space in view. */
function isOnScreen(space: string): boolean {
  if (!compactLayout.value) return workspaceOpen.value && paneSpaces.value.includes(space);
  return chatAreaOpen.value ? paneSpaces.value.includes(space) : workspaceSheetOpen.value && space === GLOBAL_SPACE;
}

/** When an agent last put a tab into the pane. */
const lastPut = () => Math.max(...tabsOf(GLOBAL_SPACE).map(({ by }) => Number(by?.at) || 0), 0);

/** Marks the pane that an agent opened a tab in while the person had it closed, or was away. */
export function watchNewTabs(): () => void {
  keepTabs();
  let known: Set<string> | undefined;
  return together(
    effect(() => {
      if (!workspaceReady.value) return;
      paneFilled.value = paneTabs().some(({ tab }) => tab.kind !== 'new');
      writeLocal(paneFilledKey, paneFilled.value ? '1' : undefined);
    }),
    effect(() => {
      if (!isOnScreen(GLOBAL_SPACE)) return;
      workspaceHasNewTab.value = false;
      if (workspaceReady.value) writeLocal(seenKey, String(lastPut()));
    }),
    effect(() => {
      const unseen = chatsWithNewTabs.value.filter((id) => !isOnScreen(chatSpace(id)));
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
        const isUnseen = !before && !isOnScreen(GLOBAL_SPACE) && lastPut() > Number(readLocal(seenKey) ?? 0);
        if (isUnseen) workspaceHasNewTab.value = true;
      });
    }),
  );
}

function markNewTabs(added: readonly { space: string; tab: WorkspaceTab }[]): void {
  // A pane that is closed opens with it.
  const front = added.findLast(({ space, tab }) => paneSpaces.value.includes(space) && shownTabId(space) === tab.id);
  if (front && !writesInPane()) lastSpace.value = front.space;
  const missed = added.filter(({ space }) => space === GLOBAL_SPACE && !isOnScreen(space));
  if (missed.length > 0) {
    workspaceHasNewTab.value = true;
    // A phone shows no mark within a chat.
    const browser = missed.find(({ tab }) => tab.kind === 'agent')?.tab;
    const action = { label: 'Open', run: () => revealPane(GLOBAL_SPACE) };
    if (browser)
      showToast({ title: `${tabTitle(browser)} is in your side pane`, action, tag: 'shown-browser' }, 15_000);
  }
  const unseen = added.flatMap(({ space }) => (isOnScreen(space) ? [] : (chatOfSpace(space) ?? [])));
  if (unseen.length > 0) chatsWithNewTabs.value = [...chatsWithNewTabs.value, ...unseen];
}
