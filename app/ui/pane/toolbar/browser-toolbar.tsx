import { displayUrl } from '../../../../common/web-address.ts';
import { showsLiveBrowser } from '../browsers/may-watch.ts';
import { tabAddress, tabKindTitle } from '../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../tabs/workspace-tab.ts';
import { AddressBar } from './address-bar.tsx';
import { BrowserMenu } from './browser-menu.tsx';
import { PathAddress } from './path-address.tsx';
import './browser-toolbar.css';

/** A browser that runs elsewhere brings its own. */
export function BrowserToolbar({ tab }: { tab: WorkspaceTab }) {
  if (showsLiveBrowser(tab)) return null;
  return (
    <div class="pane-toolbar">
      <AddressArea key={tab.id} tab={tab} />
      <BrowserMenu />
    </div>
  );
}

function AddressArea({ tab }: { tab: WorkspaceTab }) {
  if (tab.kind === 'new') return <AddressBar tab={tab.id} />;
  if (tab.kind === 'file' || tab.kind === 'folder') return <PathAddress tab={tab} />;
  return (
    <div class="pane-address">
      <span class="ellipsis">{displayUrl(tabAddress(tab)) || tabKindTitle(tab)}</span>
    </div>
  );
}
