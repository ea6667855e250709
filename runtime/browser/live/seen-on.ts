import { elsewhereText, isOnSite } from '../../../common/browser/shown-site.ts';
import type { AgentBrowserFrame, AgentBrowserState } from '../../../common/records/live-view.ts';

interface Seen {
  state: AgentBrowserState;
  frame?: AgentBrowserFrame;
}

/** An agent's browser for somebody who sees one host of it: nothing of the tabs and pages elsewhere. */
export function seenOn(site: string, { state, frame }: Seen): Seen {
  const tabs = state.tabs.filter(({ url }) => isOnSite(url, site));
  const isHere = tabs.some(({ active }) => active);
  if (isHere) return { state: { ...state, tabs }, ...(frame?.site === site && { frame }) };
  const { tab: _, error, ...others } = state;
  const why = state.open ? elsewhereText : error;
  return { state: { ...others, tabs, live: false, ...(why !== undefined && { error: why }) } };
}
