// The websites in this window. Which tabs there are, the PC's layout says; how their pages are, the desktop.
import { computed, signal } from '@preact/signals';
import type { WebDownloadRecord, WebTabCommand, WebTabRecord } from '../../../../common/desktop/web-tab-record.ts';
import { runOrNotify, showToast, toastError } from '../../controls/notices/toasts.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import type { PanelTab, WorkspaceTab } from '../tabs/workspace-tab.ts';

export const windowBrowser = desktopApi?.workspaceBrowser;

/** The PC that keeps this page's tabs, once it is known that its window can show websites. */
export const websitePc = signal<string | null>(null);

const records = new SignalMap<WebTabRecord>();

/** What the person types in the window goes to one of them. Where one asks for a sign-in, it goes to our form. */
export const websiteHasKeys = computed(() => records.list.value.some(({ focused, signIn }) => focused && !signIn));

declare const here: unique symbol;
export type WebsiteHere = PanelTab<'remote'> & { [here]: true };

/** Its page stands in this window, and not as a picture from elsewhere. */
export function isHere(tab: WorkspaceTab | undefined): tab is WebsiteHere {
  return windowBrowser !== undefined && tab?.kind === 'remote' && tab.device === websitePc.value;
}

/** How the tab's page is; nothing for all other tabs, and until the desktop has said it. */
export function websiteOf(tab: WorkspaceTab | undefined): WebTabRecord | undefined {
  return isHere(tab) ? records.get(tab.tab) : undefined;
}

/** The tab's menu has the same after that. */
const refusedMs = 15_000;

let started = false;

export function followWebsites(): void {
  if (started || !windowBrowser) return;
  started = true;
  windowBrowser.onChanged(take);
  windowBrowser.onDownload(tellOfDownload);
  void tellBrowser({ action: 'list' });
}

/** False when it failed, which the person was told. */
export async function tellBrowser(
  command: WebTabCommand,
  failureTitle = 'The page could not do that',
): Promise<boolean> {
  const list = await runOrNotify(() => windowBrowser?.command(command), failureTitle);
  if (list) take(list);
  return list !== undefined;
}

function take(list: readonly WebTabRecord[]): void {
  const before = new Map(records.list.peek().map((record) => [record.id, record]));
  records.replace(new Map(list.map((record) => [record.id, record])));
  for (const { id, refusedSite } of list)
    if (refusedSite !== undefined && before.has(id) && before.get(id)?.refusedSite !== refusedSite)
      tellOfRefused(id, refusedSite);
}

/** What was refused is gone, so the person has to ask the page for it again. */
function tellOfRefused(id: string, site: string): void {
  const action = { label: 'Allow more', run: () => tellBrowser({ action: 'allow-downloads', id }) };
  const title = `${site || 'This page'} saves many files at once`;
  const body = 'The rest was not saved. Allow more, then download it again.';
  showToast({ title, body, action, tag: `refused ${id}` }, refusedMs);
}

export function showDownload({ file }: WebDownloadRecord): void {
  void tellBrowser({ action: 'reveal', file }, 'Could not show the file');
}

function tellOfDownload(download: WebDownloadRecord): void {
  const { name, state, inWorkspace } = download;
  const title = `Saved to ${inWorkspace ? 'downloads/personal' : 'Downloads'}`;
  const action = { label: 'Show in folder', run: () => showDownload(download) };
  if (state === 'failed') toastError(name, 'Download failed');
  else showToast({ title, body: name, action });
}
