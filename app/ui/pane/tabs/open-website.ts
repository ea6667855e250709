import { newId } from '../../../../common/ids.ts';
import { remoteTabId } from '../../../../common/records/side-tabs.ts';
import { isHere, tellBrowser, websitePc, windowBrowser } from '../websites/websites-here.ts';
import { goToTab, turnToWebsite } from '../websites/where-hands-are.ts';
import { openPane, revealPane, type TabPlace } from './open-pane.ts';
import { changeSpace, shownTab, showTab, spaceOfTab, tabsOf } from './tab-store.ts';
import { tabAddress } from './tab-titles.ts';
import { keepWholeAddress } from './whole-addresses.ts';

export function newWebTabId(): string {
  return newId('req').replace('req_', 'web-');
}

/**
 * In the window of the PC that keeps the tabs; where this page is elsewhere, it gets to see it there. Gives the website's id
 * in this window.
 */
export function openWebsite(url: string, where: TabPlace = {}): string | undefined {
  const device = websitePc.peek();
  if (!device) throw new Error('The browser is part of the desktop app.');
  const tab = newWebTabId();
  if (!windowBrowser) keepWholeAddress(tab, url);
  openPane({ kind: 'remote', device, tab, url }, where);
  if (!windowBrowser) return undefined;
  void loadNew(tab, url, remoteTabId(device, tab));
  return tab;
}

/** The tab of a website is found again, however often its link is followed. */
export function openLinkedWebsite(url: string, space: string): void {
  const addresses = [url, new URL(url).href];
  const open = tabsOf(space).find((tab) => tab.kind === 'remote' && addresses.includes(tabAddress(tab)));
  if (open) {
    showTab(open.id, space);
    revealPane(space);
  } else openWebsite(url, { space });
}

/** The person has asked for it. */
export function goToWebsite(url: string, where: TabPlace): void {
  const tab = openWebsite(url, where);
  if (tab) turnToWebsite(tab);
}

export function loadInTab(id: string, url: string): void {
  void tellBrowser({ action: 'open', id, url }, 'Could not open the page');
  turnToWebsite(id);
}

/** In the shown tab where that is a website or new, unless a tab of its own is wanted. */
export function openFromHistory(url: string, space: string, inNewTab: boolean): void {
  const shown = shownTab(space);
  const open = tabsOf(space).find((tab) => isHere(tab) && tabAddress(tab) === url);
  if (!inNewTab && isHere(shown)) loadInTab(shown.tab, url);
  else if (open) goToTab(open.id, space);
  else goToWebsite(url, { space, replace: tabsOf(space).find(({ kind }) => kind === 'new')?.id });
}

/** A tab whose page was refused (there may be too many) would stay empty for good. */
async function loadNew(id: string, url: string, tabId: string): Promise<void> {
  const space = spaceOfTab(tabId);
  if (!space || (await tellBrowser({ action: 'open', id, url, space }, 'Could not open the page'))) return;
  changeSpace(space, { tabs: tabsOf(space).filter((tab) => tab.id !== tabId) });
}
