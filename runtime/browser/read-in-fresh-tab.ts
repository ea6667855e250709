import type { BrowserTab } from '../../common/records/live-view.ts';
import type { BrowserManager } from './browser-manager.ts';
import type { BrowserUse } from './reading/page-state.ts';

interface ReadPage {
  text: string;
  truncated: boolean;
  url: string;
  title: string;
  humanCheck?: true;
}

/** Reads a page in the agent's own browser, and leaves its tabs as they were. */
export async function readInFreshTab(
  browsers: BrowserManager,
  agentId: string,
  url: string,
  { maxChars, use }: { maxChars?: number; use?: BrowserUse },
): Promise<ReadPage> {
  const { tabs: before } = await browsers.tabs(agentId, { use });
  let opened: string | undefined;
  try {
    const { tab, humanCheck } = await browsers.open(agentId, { url, newTab: true, use });
    opened = tab;
    const { text, truncated, url: address, title } = await browsers.extract(agentId, { tab, maxChars, use });
    // A person may have taken the browser over meanwhile.
    browsers.takeovers.guard(agentId);
    return { text, truncated, url: address, title, ...(humanCheck && { humanCheck }) };
  } finally {
    await restoreTabs(browsers, agentId, before, opened);
  }
}

/** A load that failed may have left a tab too. */
async function restoreTabs(
  browsers: BrowserManager,
  agentId: string,
  before: BrowserTab[],
  opened: string | undefined,
): Promise<void> {
  const now = opened === undefined ? await browsers.tabs(agentId).catch(() => undefined) : undefined;
  const known = new Set(before.map(({ tab }) => tab));
  const left =
    opened === undefined ? (now?.tabs ?? []).map(({ tab }) => tab).filter((tab) => !known.has(tab)) : [opened];
  for (const tab of left) await browsers.tabs(agentId, { close: tab }).catch(() => {});
  const active = before.find((tab) => tab.active);
  if (active) await browsers.tabs(agentId, { activate: active.tab }).catch(() => {});
}
