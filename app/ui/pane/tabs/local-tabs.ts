import { effect } from '@preact/signals';
import { GLOBAL_SPACE, type SideTabs, type WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { listen } from '../../controls/listen.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { writeLocal } from '../../foundation/storage/local-store.ts';
import { applyLayout } from './apply-layout.ts';
import { mergePersonTabs } from './layout-changes.ts';
import { layoutOfSpace, loadLocalTabs, localShownKey, localTabsKey } from './stored-tabs.ts';
import { earlyTabs, layoutNow, shownOf, workspaceReady, workspaceTabs } from './tab-store.ts';
import { isPanelTab } from './workspace-tab.ts';

/** A colleague's own tabs stay in their browser. What the PC shows them stands before these; nothing is sent to it. */
export function startLocalTabs(): void {
  let fromPc: WorkspaceLayout = {};
  let following = false;

  function merge(local: WorkspaceLayout): void {
    const merged = mergePersonTabs(local, fromPc);
    // Storing what was only taken over would set two windows answering each other.
    following = true;
    applyLayout(merged, merged);
    following = false;
  }

  function take({ spaces }: SideTabs): void {
    fromPc = spaces;
    merge(layoutNow());
  }

  workspaceTabs.subscribe((spaces) => {
    if (following) return;
    earlyTabs.clear();
    const lists = Object.entries(spaces).map(([key, { tabs }]) => [key, tabs.filter(isPanelTab)]);
    writeLocal(localTabsKey, JSON.stringify(Object.fromEntries(lists)));
    writeLocal(localShownKey, shownOf(GLOBAL_SPACE));
  });
  listen(window, 'storage', ({ key }) => {
    if (key !== localTabsKey) return;
    const spaces = Object.entries(loadLocalTabs()).map(([space, { tabs }]) => [
      space,
      layoutOfSpace({ tabs, shown: shownOf(space) }),
    ]);
    merge(Object.fromEntries(spaces));
  });
  rpc.on('tabs.changed', take);
  effect(() => {
    if (rpc.isOpen && canCall('tabs.get')) rpc.call('tabs.get').then(take, () => {});
  });
  workspaceReady.value = true;
}
