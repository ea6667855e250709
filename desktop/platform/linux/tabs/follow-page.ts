import { asNumber, asObject, asObjects, asText } from '../../../../common/json.ts';
import type { Tab } from '../../chromium/tab.ts';
import type { WebTabChange, WebTabState } from '../../web-tabs.ts';

export type Tell = (change: Partial<WebTabState>, what?: WebTabChange) => void;

const opened = ['http:', 'https:', 'about:', 'blob:', 'data:', 'chrome-error:'];

/** What a tab may show: websites, and not this PC's files, nor the browser's own pages. */
export function isWebsite(address: string): boolean {
  return URL.canParse(address) && opened.includes(new URL(address).protocol);
}

/** Tells where a page is, until its session ends. */
export async function followPage(page: Tab, tell: Tell): Promise<void> {
  const blank = 'about:blank';
  let home = blank;
  const ways = async () => {
    const history = await page.call('Page.getNavigationHistory').catch(() => ({}));
    const { currentIndex, entries } = history as { currentIndex?: unknown; entries?: unknown };
    const at = asNumber(currentIndex) ?? 0;
    const all = asObjects(entries);
    return { back: at > (all[0]?.url === blank ? 1 : 0), forward: at < all.length - 1 };
  };
  const moved = async (url: string, what: WebTabChange) => tell({ url, ...(await ways()), gone: undefined }, what);
  page.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, url, urlFragment, unreachableUrl } = asObject(frame);
    if (parentId) return;
    const address = asText(unreachableUrl) || asText(url) + asText(urlFragment);
    // Not every address is a request that could be held: a file that is dropped on the page takes its place.
    if (!isWebsite(address)) {
      page.call('Page.navigate', { url: home }).catch(() => {});
      return;
    }
    // Each tab begins with an empty page, which is nothing to go back to.
    const isFirst = home === blank && address !== blank;
    home = address;
    if (isFirst) void page.call('Page.resetNavigationHistory').catch(() => {});
    void moved(address, unreachableUrl ? 'load failed' : 'navigated');
  });
  page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === page.targetId) void moved(asText(url), 'navigated');
  });
  // The page may know of its move before its history does.
  page.on('Page.frameStoppedLoading', async ({ frameId }) => {
    if (frameId === page.targetId) tell(await ways());
  });
  page.on('Inspector.targetCrashed', () => tell({ gone: 'crashed', loading: false, audible: false }, 'gone'));
  await Promise.all([page.call('Page.enable'), page.call('Inspector.enable')]);
  // What another page opened may be there already.
  const { currentIndex, entries } = await page.call('Page.getNavigationHistory');
  const { url, title } = asObjects(entries)[asNumber(currentIndex) ?? 0] ?? {};
  if (home !== blank || !url || url === blank) return;
  home = asText(url);
  tell({ url: home, title: asText(title) }, 'navigated');
}
