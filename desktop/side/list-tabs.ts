import { siteOf } from '../../common/browser/agent-view.ts';
import { HiddenBySite } from '../../common/browser/hidden-by-site.ts';
import type { SideAnswer, SideTabLine } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { retold, told, toldLines } from '../../common/browser/told-text.ts';
import { GLOBAL_SPACE } from '../../common/records/side-tabs.ts';
import type { PersonTab } from '../tabs/person-tabs.ts';
import { ClosedSiteError } from './guard/open-tab.ts';
import { SideError } from './session/side-error.ts';
import type { SideWork } from './side-work.ts';

/** The tabs of a space. Of a site that is not open to the agent it learns the name alone. */
export function listTabs(request: SideRequest, work: SideWork): SideAnswer {
  const { space = GLOBAL_SPACE } = request;
  const { inWindow } = work.tabs;
  const shownId = inWindow.shownIn(space);
  const lines = inWindow
    .list()
    .filter((tab) => tab.space === space)
    .map((tab): SideTabLine => {
      const { id, title, by } = tab;
      const { view, page } = lookAt(tab, request, work);
      // Who wrote a page without a site may be known only to the page.
      const isKnown = !view.isLimited || page.some(siteOf);
      return {
        id,
        url: view.address(page),
        title: isKnown ? view.text(title, page) : told``,
        active: id === shownId,
        ...(by && { by: by.name || by.id }),
      };
    });
  const texts = lines.map(({ id, url, title, active, by }) => {
    const start = retold(() => `${id}${active ? ' (the person looks at it)' : ''}`);
    return told`${start} · ${title || told`(no title)`} · ${url}${retold(() => (by ? ` · opened by ${by}` : ''))}`;
  });
  return { ok: true, tabs: lines, text: toldLines(texts) || told`This browser has no open tab.` };
}

/** An agent closes what it may see, and what it opened itself while the person left it alone. */
export async function closeTab(request: SideRequest, work: SideWork): Promise<void> {
  const { inWindow, all } = work.tabs;
  const tab = inWindow.list().find(({ id }) => id === request.tab);
  if (!tab) throw new SideError(`There is no side-browser tab ${request.tab} – list the tabs (action tabs).`);
  const isOwn = tab.by?.id === request.agent.id && !all.find(({ id }) => id === tab.id)?.personAt;
  const { view, page } = lookAt(tab, request, work);
  const closed = isOwn ? undefined : view.closedSite(page);
  if (closed) throw new ClosedSiteError(closed);
  if (await inWindow.close(tab.id, isOwn)) return;
  throw new SideError('This page holds something that is not sent yet, so only the person can close its tab.');
}

/** Without asking the page, which may hang or not be loaded. */
function lookAt({ id, url }: PersonTab, request: SideRequest, { tabs, memory }: SideWork) {
  const { cdp, hidden = new HiddenBySite() } = tabs.all.find((tab) => tab.id === id) ?? {};
  return { view: memory.viewOf(request, { hidden }), page: [url, ...(cdp?.pathOf(cdp.mainFrame) ?? [])] };
}
