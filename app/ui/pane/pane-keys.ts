import { tabKeyCommand, zoomSteps } from '../../../common/desktop/tab-keys.ts';
import type { SimpleWebTabAction, WebTabKey } from '../../../common/desktop/web-tab-record.ts';
import { GLOBAL_SPACE, remoteTabId } from '../../../common/records/side-tabs.ts';
import { closestTo } from '../controls/listen.ts';
import { toastError } from '../controls/notices/toasts.ts';
import { isPcWindow, osName } from '../foundation/platform.ts';
import { showByCommand } from './pane-space.ts';
import { pinToChat } from './pointing/pin-to-chat.ts';
import { sendPageToChat } from './pointing/send-page.ts';
import { closeTab, newTab, openFind, reopenClosed } from './tabs/tab-actions.ts';
import { addressAsk, menuAsk } from './tabs/tab-asks.ts';
import { shownTab, spaceOfTab, tabsOf } from './tabs/tab-store.ts';
import { tabAddress } from './tabs/tab-titles.ts';
import { openLoginMenu, openWebsiteMenu } from './websites/website-menu.ts';
import { isHere, tellBrowser, websiteOf, websitePc, windowBrowser } from './websites/websites-here.ts';

const hasAddressField = new Set<string | undefined>(['file', 'folder', 'remote']);
/** Where the page has the focus, these are for the app around the pane. */
const notFromThePage = ['devtools', 'hard-reload'];

/** A browser has these keys for its own tabs, so only the desktop window hands them to the pane. */
export function onPaneKey(event: KeyboardEvent, space: string): void {
  const isFree = !event.defaultPrevented && !closestTo(event, '[data-takes-keys]');
  if (!isPcWindow || !isFree || !event.key) return;
  const { ctrlKey, metaKey, altKey } = event;
  const stops = event.key === 'Escape' && !ctrlKey && !metaKey && !altKey && stopPicking(space);
  const meant = event.key === 'Escape' ? undefined : tabKeyCommand(event, osName === 'mac', false);
  const isUsed =
    (meant?.for === 'app' && paneKeyAction(meant.command, space)) ||
    (meant?.for === 'main' && pageKeyAction(meant.command, space));
  if (stops || isUsed) event.preventDefault();
}

let following = false;

/** What was pressed while a website had the focus. */
export function followWebsiteKeys(): void {
  if (!following) windowBrowser?.onKey(onWebsiteKey);
  following = true;
}

function onWebsiteKey({ id, action, url, pick, spot }: WebTabKey): void {
  const tabId = remoteTabId(websitePc.peek() ?? '', id);
  const space = spaceOfTab(tabId) ?? GLOBAL_SPACE;
  const tab = tabsOf(space).find((one) => one.id === tabId);
  if (isHere(tab) && action === 'menu' && spot) openWebsiteMenu(tab, space, spot);
  else if (isHere(tab) && action === 'fill-login') void openLoginMenu(tab);
  else if (action === 'full')
    toastError('Close a browser tab before opening another.', 'The page could not open a tab');
  else if (action === 'send-page') sendShownPage(url, space);
  else if (action === 'pick') pick && void pinToChat(space, pick);
  else if (action === 'fill-login') menuAsk.value = { space, menu: 'Fill login' };
  else paneKeyAction(action, space);
}

/** False when the key is left to others. */
function paneKeyAction(action: string, space: string): boolean {
  const tab = shownTab(space);
  if (action === 'find') return openFind(space);
  if (action === 'history' && !windowBrowser) return false;
  if (action === 'history') menuAsk.value = { space, menu: 'History' };
  else if (action === 'address' && hasAddressField.has(tab?.kind)) addressAsk.value = space;
  else if (action === 'address' || action === 'new-tab') newTab(space);
  else if (action === 'close-tab') closeTab(tab?.id ?? '', space);
  else showByCommand(action);
  return true;
}

function pageKeyAction(action: string, space: string): boolean {
  const tab = shownTab(space);
  if (action === 'reopen') reopenClosed(space);
  else if (!isHere(tab) || notFromThePage.includes(action)) return false;
  else if (action in zoomSteps) void tellBrowser({ action: 'zoom', id: tab.tab, step: zoomSteps[action] ?? 0 });
  else void tellBrowser({ action: action as SimpleWebTabAction, id: tab.tab });
  return true;
}

function stopPicking(space: string): boolean {
  const page = websiteOf(shownTab(space));
  if (page?.picking) void tellBrowser({ action: 'pick', id: page.id, on: false });
  return page?.picking === true;
}

function sendShownPage(url: string | undefined, space: string): void {
  const shown = shownTab(space);
  const isMeant = (address: string) => url === undefined || address === url;
  const tab = [shown, ...tabsOf(space)].filter(isHere).find((one) => isMeant(tabAddress(one)));
  if (tab) void sendPageToChat(tab);
}
