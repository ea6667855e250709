import { batch, signal } from '@preact/signals';
import { GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { coarsePointer } from '../../foundation/layout.ts';
import { keepEmptyPane } from '../../frame/desktop/frame-layout.ts';
import { forgetRemoteTab } from '../../live/feed/side-tab-feed.ts';
import { paneSpaces, paneTabs } from '../pane-space.ts';
import { isHere, tellBrowser, type WebsiteHere, websiteOf, windowBrowser } from '../websites/websites-here.ts';
import { newWebTabId } from './open-website.ts';
import { addressAsk, findRequest } from './tab-asks.ts';
import { tabAfterClose } from './tab-order.ts';
import { changeSpace, putInFront, shownTab, showTab, tabIdsOf, tabsOf } from './tab-store.ts';
import type { PanelTab, WorkspaceTab } from './workspace-tab.ts';
import { isPanelTab } from './workspace-tab.ts';

/** The last closed first. They last as long as the page. */
const closedTabs = signal<readonly { space: string; tab: PanelTab; place: number }[]>([]);
const maxRemembered = 25;

export function newTab(space: string): void {
  keepEmptyPane();
  // A phone's keyboard would cover what the new tab offers.
  if (!coarsePointer.peek()) addressAsk.value = space;
  const waiting = tabsOf(space).find(({ kind }) => kind === 'new');
  const id = waiting?.id ?? newWebTabId();
  putInFront(space, { tabs: waiting ? tabsOf(space) : [...tabsOf(space), { kind: 'new', id }], shown: id });
}

/** What stands in an empty pane becomes a tab once somebody types there: another window's tabs leave it in front. */
export function keepNewTab(id: string, space: string): void {
  if (!tabIdsOf(space).includes(id)) putInFront(space, { tabs: [...tabsOf(space), { kind: 'new', id }], shown: id });
}

export function closeTab(id: string, space: string): void {
  const tab = tabsOf(space).find((one) => one.id === id);
  // What was typed into the one in front a moment ago may not be known here yet.
  const isOpen = id === shownTab(space)?.id && websiteOf(tab)?.restored === undefined;
  if (isHere(tab) && (isOpen || isWritten(tab))) void leaveWebsite(tab, space);
  else dropTab(id, space);
}

export function closeOthers(id: string, space: string): void {
  if (!tabIdsOf(space).includes(id)) return;
  const written = tabsOf(space)
    .filter(isWritten)
    .filter((tab) => tab.id !== id);
  keepOnly(space, (tab) => tab.id === id || isWritten(tab), id);
  void leaveWebsites(written, space);
}

async function leaveWebsites(tabs: WebsiteHere[], space: string): Promise<void> {
  for (const tab of tabs) await leaveWebsite(tab, space);
}

function isWritten(tab: WorkspaceTab | undefined): tab is WebsiteHere {
  return websiteOf(tab)?.typedAt !== undefined;
}

/** The site may ask whether the person wants to lose what they wrote there, and needs to be seen for that. */
async function leaveWebsite(tab: WebsiteHere, space: string): Promise<void> {
  const before = shownTab(space)?.id ?? '';
  if (before !== tab.id) showTab(tab.id, space);
  const isAnswered = await tellBrowser({ action: 'leave', id: tab.tab });
  if (isAnswered && websiteOf(tab)) return;
  if (before !== tab.id) showTab(before, space);
  dropTab(tab.id, space);
}

function dropTab(id: string, space: string): void {
  const ids = tabIdsOf(space);
  if (!ids.includes(id)) return;
  const next = tabAfterClose(ids, id, shownTab(space)?.id);
  keepOnly(space, (tab) => tab.id !== id, next ?? '');
  // The pane is empty, and offers what a new tab does.
  if (paneTabs().length === 0 && !coarsePointer.peek()) addressAsk.value = GLOBAL_SPACE;
}

function keepOnly(space: string, stays: (tab: WorkspaceTab) => boolean, shown: string): void {
  keepEmptyPane();
  const closed = tabsOf(space).flatMap((tab, place) => (isPanelTab(tab) && !stays(tab) ? { space, tab, place } : []));
  closedTabs.value = [...closed, ...closedTabs.peek()].slice(0, maxRemembered);
  for (const { tab } of closed) {
    if (isHere(tab)) void tellBrowser({ action: 'close', id: tab.tab });
    else if (tab.kind === 'remote') forgetRemoteTab(tab.device, tab.tab);
  }
  changeSpace(space, { tabs: tabsOf(space).filter(stays), shown });
}

/** Of all that the pane shows: with a chat's last tab, its part of the pane is gone too. */
function lastClosed() {
  return closedTabs.value.find(
    ({ space, tab }) => paneSpaces.value.includes(space) && !tabIdsOf(space).includes(tab.id),
  );
}

/** The window's browser also knows what was closed before this page began. */
export function canReopen(): boolean {
  return windowBrowser !== undefined || lastClosed() !== undefined;
}

/** `front`: where to look for one that was closed before this page began. */
export function reopenClosed(front: string): void {
  const closed = lastClosed();
  const space = closed?.space ?? front;
  closedTabs.value = closedTabs.peek().filter((other) => other !== closed);
  if (!closed || isHere(closed.tab)) {
    if (windowBrowser) tellBrowser({ action: 'reopen', space });
    return;
  }
  putInFront(space, { tabs: tabsOf(space).toSpliced(closed.place, 0, closed.tab), shown: closed.tab.id });
}

export function moveTab(id: string, place: number, space: string): void {
  const tabs = tabsOf(space);
  const moved = tabs.find((tab) => tab.id === id);
  if (moved && tabs[place])
    changeSpace(space, { tabs: tabs.filter((tab) => tab !== moved).toSpliced(place, 0, moved) });
}

/** To the end of the other space, where the same thing may be open already. */
export function moveToSpace(id: string, from: string, to: string): void {
  const moved = tabsOf(from).find((tab) => tab.id === id);
  if (!moved || from === to) return;
  batch(() => {
    changeSpace(from, { tabs: tabsOf(from).filter((tab) => tab !== moved) });
    putInFront(to, { tabs: [...tabsOf(to).filter((tab) => tab.id !== id), moved], shown: id });
  });
}

/** False unless the shown tab is a website in this window. */
export function openFind(space: string): boolean {
  const tab = shownTab(space);
  if (!isHere(tab)) return false;
  findRequest.value = { tab: tab.id };
  return true;
}
