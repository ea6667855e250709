import type { SimpleWebTabAction, WebTabSpot } from '../../../../common/desktop/web-tab-record.ts';
import type { FillChoice } from '../../../../common/records/secret.ts';
import { copyText } from '../../controls/copy-text.ts';
import { openContextMenu } from '../../controls/menus/context-menu.ts';
import { type MenuItem, sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify, toastError } from '../../controls/notices/toasts.ts';
import { isWebAddress } from '../../foundation/addresses.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { modKeyPrefix } from '../../foundation/platform.ts';
import { sendPageToChat } from '../pointing/send-page.ts';
import { newWebTabId } from '../tabs/open-website.ts';
import { tabAddress } from '../tabs/tab-titles.ts';
import { tellBrowser, type WebsiteHere, websiteOf } from './websites-here.ts';

type Corner = Pick<WebTabSpot, 'x' | 'y'>;

/** The menu of a website in the window, over the place where the person pressed. */
export function openWebsiteMenu(tab: WebsiteHere, space: string, spot: WebTabSpot): void {
  const page = websiteOf(tab);
  const act = (label: string, action: SimpleWebTabAction, disabled = false): MenuItem => ({
    label,
    disabled,
    onSelect: () => tellBrowser({ action, id: tab.tab }),
  });
  const { link = '', editable, selected } = spot;
  const isWebLink = isWebAddress(link);
  // An invoice that a shop has written into an empty tab has none.
  const hasAddress = isWebAddress(tabAddress(tab));
  const at = onPage(spot);
  openContextMenu(at.x, at.y, [
    sectionOf([act('Back', 'back', !page?.back), act('Forward', 'forward', !page?.forward), act('Reload', 'reload')]),
    sectionOf([
      isWebLink && { label: 'Open link in new tab', onSelect: () => openBehind(link, space) },
      isWebLink && { label: 'Copy link', onSelect: () => copyText(link) },
    ]),
    sectionOf([selected && act('Copy', 'copy'), editable && act('Paste', 'paste')]),
    sectionOf([
      hasAddress && { label: 'Fill login', hint: `${modKeyPrefix}Shift+L`, onSelect: () => openLoginMenu(tab, spot) },
    ]),
    sectionOf([
      hasAddress && { label: 'Send page to chat', onSelect: () => sendPageToChat(tab) },
      act('Inspect', 'devtools'),
    ]),
  ]);
}

/** The logins of the page's own site first. Their values never come here. */
export async function openLoginMenu(tab: WebsiteHere, corner: Corner = { x: 16, y: 16 }): Promise<void> {
  const address = tabAddress(tab);
  if (!isWebAddress(address)) return toastError('This page cannot be filled.');
  // What follows the site may be longer than the runtime takes.
  const url = `${new URL(address).origin}/`;
  const choices = await runOrNotify(() => rpc.call('secrets.fillChoices', { url }), 'The logins could not be read');
  if (!choices) return;
  const entry = (choice: FillChoice) => loginItem(choice, tab, url);
  const none = { label: 'No logins in the catalog yet', disabled: true, onSelect() {} };
  const at = onPage(corner);
  const suggested = choices.filter((choice) => choice.suggested).map(entry);
  const others = choices.filter((choice) => !choice.suggested).map(entry);
  openContextMenu(at.x, at.y, [
    { items: choices.length > 0 ? suggested : [none] },
    { title: suggested.length > 0 ? 'All logins' : undefined, items: others },
  ]);
}

/** `url`: the page that the person chose the login for. The tab may show another by then. */
export function loginItem({ id: login, label, site }: FillChoice, { tab: id }: WebsiteHere, url: string): MenuItem {
  return {
    label: site && site !== label ? `${label} – ${site}` : label,
    onSelect: () => tellBrowser({ action: 'fill', id, login, url }, 'The login was not filled'),
  };
}

function openBehind(url: string, space: string): void {
  void tellBrowser({ action: 'open', id: newWebTabId(), url, space }, 'Could not open the page');
}

function onPage({ x, y }: Corner): Corner {
  const place = document.querySelector('.window-website')?.getBoundingClientRect();
  return { x: x + (place?.left ?? 0), y: y + (place?.top ?? 0) };
}
