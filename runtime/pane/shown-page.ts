// What whoever isn't the owner may do with a page on this PC: see and use it while it is shown to them, on the host that was
// shown. Whatever lets them near one asks here.
import { isOnSite, type ShownSite } from '../../common/browser/shown-site.ts';
import { humanId } from '../../common/ids.ts';
import type { Services } from '../services.ts';
import { colleagueSideTabs } from '../visibility/colleague-side-tabs.ts';
import { shareKeyOf } from './shares/pane-entry.ts';

/** By its share key. `pc`: whose window has it, where that is another PC's, which asks again for itself. */
export interface ShownPage {
  key: string;
  pc?: string;
}

type Needs = Pick<Services, 'db' | 'sideTabs' | 'paneShares'>;

/** The host that they see and use of it; null for a page that isn't shown to them. */
export function siteShownTo(services: Needs, person: string, { key, pc }: ShownPage): ShownSite | null {
  if (person === humanId) return undefined;
  const { db, sideTabs, paneShares } = services;
  const isShared = pc === undefined && paneShares.isSharedWith(key, person);
  return isShared || isInPaneOf() ? paneShares.siteOf(key) : null;

  function isInPaneOf(): boolean {
    const shared = sideTabs.sharedSideTabs();
    const { spaces } = colleagueSideTabs({ db, paneShares }, person, shared);
    return Object.values(spaces).some(({ tabs }) =>
      tabs.some((tab) => shareKeyOf(tab) === key && (tab.panel === 'agent' || tab.device === (pc ?? shared.device))),
    );
  }
}

/** Whether they see what the tab of an agent's browser shows right now. */
export function seesAgentTab(
  services: Needs & Pick<Services, 'browsers'>,
  person: string,
  { agentId, tab }: { agentId: string; tab?: string },
): boolean {
  const site = siteShownTo(services, person, { key: `agent:${agentId}` });
  if (site === null) return false;
  const view = services.browsers.viewOf(agentId);
  const page = tab === undefined ? view?.active : view?.tabs.find((one) => one.tab === tab)?.page;
  return page === undefined || isOnSite(page.url(), site);
}
