import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { OpenTab } from './guard/open-tab.ts';

/** Where an answer comes from, as an agent may read it. */
export function tabFacts(open: OpenTab): Pick<SideAnswer, 'tab' | 'url' | 'title' | 'server'> {
  const { id, cdp, server } = open.tab;
  return {
    tab: id,
    url: open.view.address(cdp.pathOf(cdp.mainFrame)),
    title: open.title,
    ...(server && { server }),
  };
}
