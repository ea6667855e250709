// A tab on its way from one PC's pane into another's.
import { asText } from '../../../common/json.ts';
import { isWebTabId, type StoredTab } from '../../../common/records/side-tabs.ts';
import type { Services } from '../../services.ts';
import { asRemoteTab, entryHere, isWebTab, pathPanels, tabForPcs } from '../shared-form.ts';

/** What a share is kept under; nothing for a tab that shows the same for everyone. */
export function shareKeyOf({ id, panel, tab, agentId, path }: StoredTab): string | undefined {
  if (panel === undefined) return isWebTabId(id) ? id : undefined;
  if (panel === 'remote') return isWebTabId(tab) ? tab : undefined;
  if (panel === 'agent') return typeof agentId === 'string' && agentId ? `agent:${agentId}` : undefined;
  return pathPanels.includes(panel) && typeof path === 'string' ? `path:${path}` : undefined;
}

/** The other PC on which an agent runs; nothing when it runs on this one. */
export function otherPcOfAgent({ pcs, agents, sideTabs }: Services, agentId: string): string | undefined {
  const known = pcs.agentElsewhere(agentId);
  if (known !== undefined || agents.get(agentId)) return known;
  // A colleague's PC has no record of the company's agents. The tab that was put here says where its agent is.
  const tabs = Object.values(sideTabs.sharedSideTabs().spaces).flatMap((space) => space.tabs);
  const pc = asText(tabs.find((tab) => tab.panel === 'agent' && tab.agentId === agentId)?.device);
  return pc && !pcs.isThisPc(pc) ? pc : undefined;
}

/** The PC on which the tab's page, agent or file is; nothing for a tab that is everywhere the same. */
export function holderOf(services: Services, entry: StoredTab): string | undefined {
  const { panel, device, agentId } = entry;
  const here = services.sideTabs.deviceId;
  if (shareKeyOf(entry) === undefined) return undefined;
  if (panel === 'agent') return otherPcOfAgent(services, asText(agentId)) ?? here;
  return asText(device) || here;
}

/** As the PC that holds it keeps it. */
export function asHeldBy(entry: StoredTab, pc: string): StoredTab {
  const { panel, device, tab, url, title, by } = entry;
  if (panel !== 'remote' || device !== pc) return entryHere(entry, pc);
  return { id: asText(tab), url, ...(title !== undefined && { title }), ...(by !== undefined && { by }) };
}

/** As the pane of `pc` gets it: opened there, or shared from here. */
export function entryFor(entry: StoredTab, pc: string, here: string, mode: 'open' | 'share'): StoredTab {
  const { panel, url, title, device } = entry;
  const fresh = { id: '', url };
  if (isWebTab(entry)) {
    if (mode === 'open' || !url || !isWebTabId(entry.id)) return fresh;
    return { ...asRemoteTab(entry, here), ...(title !== undefined && { title }) };
  }
  if (panel === 'remote') return mode === 'open' && device !== pc ? fresh : entry;
  return tabForPcs(entry, here);
}
