// The form in which tabs leave this PC, and come back to it.
import { attempt } from '../../common/attempt.ts';
import { isFileId } from '../../common/ids.ts';
import { asText, isPlainObject } from '../../common/json.ts';
import { isWebTabId, remoteTabId, type StoredTab, type TabSpace } from '../../common/records/side-tabs.ts';

const maxSharedUrl = 1500;
export const pathPanels = ['file', 'folder', 'media'];

export function isWebTab({ panel }: StoredTab): boolean {
  return panel === undefined;
}

/** Web tabs become remote tabs of this PC. */
export function spaceForPages({ shown, tabs }: TabSpace, pc: string): TabSpace {
  const shared = tabs.map((tab) => (isWebTab(tab) ? asRemoteTab(tab, pc) : tab));
  if (shown === undefined) return { tabs: shared };
  return { shown: shared[tabs.findIndex(({ id }) => id === shown)]?.id ?? shown, tabs: shared };
}

/** As other PCs are told of it: whatever lies on this PC names it. */
export function tabForPcs(tab: StoredTab, pc: string): StoredTab {
  if (isWebTab(tab)) return asRemoteTab(tab, pc);
  const { panel = '', path, device, fileId } = tab;
  const isHere = pathPanels.includes(panel) && typeof path === 'string' && device === undefined;
  return isHere && !(panel === 'media' && fileId) ? { ...tab, id: `${panel}@${pc}:${path}`, device: pc } : tab;
}

export function asRemoteTab({ id, url, by }: StoredTab, pc: string): StoredTab {
  const address = asText(url);
  const short = address.length <= maxSharedUrl ? address : (attempt(() => `${new URL(address).origin}/`) ?? '');
  return { id: remoteTabId(pc, id), panel: 'remote', device: pc, tab: id, url: short, ...(by !== undefined && { by }) };
}

export function checkSharedTab(tab: unknown): tab is StoredTab {
  if (!isPlainObject(tab)) return false;
  const { id, panel, device } = tab;
  if (typeof id !== 'string' || id.length > 600 || typeof panel !== 'string' || panel === 'new') return false;
  if (typeof device !== 'string' && (device !== undefined || panel === 'remote')) return false;
  if (panel === 'remote' && !(isWebTabId(tab.tab) && typeof tab.url === 'string')) return false;
  return JSON.stringify(tab).length <= 2000;
}

/** A file, folder or media tab that names this PC no longer needs to. */
export function entryHere(tab: StoredTab, pc: string): StoredTab {
  const { device, ...local } = tab;
  return device === pc && pathPanels.includes(tab.panel ?? '') ? { ...local, id: localTabId(tab.id, pc) } : tab;
}

/** For what other PCs are told of a tab by its id alone. */
export function tabIdForPcs(id: string, pc: string): string {
  if (isWebTabId(id)) return remoteTabId(pc, id);
  const [, panel = '', place = ''] = /^(\w+):(.*)$/s.exec(id) ?? [];
  return pathPanels.includes(panel) && !isFileId(place) ? `${panel}@${pc}:${place}` : id;
}

export function localTabId(id: string, pc: string): string {
  const remote = remoteTabId(pc, '');
  if (id.startsWith(remote)) return id.slice(remote.length);
  const panel = pathPanels.find((name) => id.startsWith(`${name}@${pc}:`));
  return panel ? panel + id.slice(`${panel}@${pc}`.length) : id;
}
