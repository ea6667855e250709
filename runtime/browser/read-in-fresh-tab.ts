import { newId } from '../../common/ids.ts';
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
  const before = browsers.viewOf(browserId)?.active;
  // As a part of its own, it takes no tab in which the agent works, nor closes one that another part has just opened.
  const apart = { ...use, part: newId('read') };
  try {
    const { tab, humanCheck } = await browsers.open(browserId, { url, newTab: true, use: apart });
    const { text, url: address, title } = await browsers.extract(browserId, { tab, use: apart });
    // A person may have taken the browser over meanwhile.
    browsers.takeovers.guard(browserId);
    return { text, url: address, title, ...(humanCheck && { humanCheck }) };
  } finally {
    await browsers.closeTabOf(browserId, apart.part, before);
  }
}
