import { shownAddress } from '../../common/browser/shown-address.ts';
import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideTab } from './session/side-tab.ts';

const longestAddress = 2000;

/** Where an answer comes from, as an agent may read it. */
export function tabFacts({ id, cdp, hidden, server }: SideTab): Pick<SideAnswer, 'tab' | 'url' | 'title' | 'server'> {
  const { mainUrl } = cdp;
  const shown = (text: string) => hidden.redact(text, mainUrl);
  return {
    tab: id,
    url: shown(shownAddress(mainUrl, { longest: longestAddress })),
    title: shown(cdp.tab.state.title),
    ...(server && { server }),
  };
}
