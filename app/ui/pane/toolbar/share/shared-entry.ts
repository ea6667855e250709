import type { StoredTab } from '../../../../../common/records/side-tabs.ts';
import { storedTab } from '../../tabs/stored-tabs.ts';
import { tabAddress } from '../../tabs/tab-titles.ts';
import type { WorkspaceTab } from '../../tabs/workspace-tab.ts';
import { isHere } from '../../websites/websites-here.ts';

/** A tab as other panes are given it; nothing for an empty one. */
export function shareEntryOf(tab: WorkspaceTab | undefined): StoredTab | undefined {
  const entry = tab && storedTab(tab);
  // The layout may be a page behind.
  return isHere(tab) && entry ? { ...entry, url: tabAddress(tab) } : entry;
}

/** Nothing for a tab that shows the same for everyone. */
export function shareKey({ id, panel, tab, agentId, path }: StoredTab): string | undefined {
  if (panel === undefined) return id.startsWith('web-') ? id : undefined;
  if (panel === 'remote') return String(tab);
  if (panel === 'agent') return `agent:${agentId}`;
  return isPathEntry({ panel, path }) ? `path:${path}` : undefined;
}

export function isPathEntry({ panel = '', path }: Partial<StoredTab>): boolean {
  return ['file', 'folder', 'media'].includes(panel) && typeof path === 'string';
}

/** The PC that the tab's website or file is on; nothing for what lies on none in particular. */
export function tabPc(entry: StoredTab, thisPc: string | undefined): string | undefined {
  const { panel, device } = entry;
  if (panel === undefined) return thisPc;
  if (panel !== 'remote' && !isPathEntry(entry)) return undefined;
  return typeof device === 'string' ? device : thisPc;
}
