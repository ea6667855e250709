import type { BrowserTab } from '../../common/records/live-view.ts';
import type { BrowserManager } from './browser-manager.ts';
import type { BrowserUse } from './reading/page-state.ts';
import type { BrowserId } from './sessions/whose-browser.ts';

interface ReadPage {
  text: string;
  url: string;
  title: string;
  humanCheck?: true;
}

/** Reads a page in an agent's browser, and leaves its tabs as they were. */
export async function readInFreshTab(
  browsers: BrowserManager,
  browserId: BrowserId,
  url: string,
  use?: BrowserUse,
): Promise<ReadPage> {
  const { tabs: before } = await browsers.tabs(browserId, { use });
  let opened: string | undefined;
  try {
    const { tab, humanCheck } = await browsers.open(browserId, { url, newTab: true, use });
    opened = tab;
    const { text, url: address, title } = await browsers.extract(browserId, { tab, use });
    // A person may have taken the browser over meanwhile.
    browsers.takeovers.guard(browserId);
    return { text, url: address, title, ...(humanCheck && { humanCheck }) };
  } finally {
    await restoreTabs(browsers, browserId, before, opened);
  }
}

/** A load that failed may have left a tab too. */
async function restoreTabs(
  browsers: BrowserManager,
  browserId: BrowserId,
  before: BrowserTab[],
  opened: string | undefined,
): Promise<void> {
  const now = opened === undefined ? await browsers.tabs(browserId).catch(() => undefined) : undefined;
  const known = new Set(before.map(({ tab }) => tab));
  const left =
    opened === undefined ? (now?.tabs ?? []).map(({ tab }) => tab).filter((tab) => !known.has(tab)) : [opened];
  for (const tab of left) await browsers.tabs(browserId, { close: tab }).catch(() => {});
  const active = before.find((tab) => tab.active);
  if (active) await browsers.tabs(browserId, { activate: active.tab }).catch(() => {});
}
