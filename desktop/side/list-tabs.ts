import { shownAddress } from '../../common/browser/shown-address.ts';
import type { SideAnswer, SideTabLine } from '../../common/browser/side-answer.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { GLOBAL_SPACE } from '../../common/records/side-tabs.ts';
import { siteOf } from './agent-memory.ts';
import type { SideWork } from './side-work.ts';

/** The tabs of a space. Of a site that is not open to the agent it learns the name alone. */
export function listTabs(request: SideRequest, { tabs, memory }: SideWork): SideAnswer {
  const { space = GLOBAL_SPACE } = request;
  const { inWindow, all } = tabs;
  const shownId = inWindow.shownIn(space);
  const lines = inWindow
    .list()
    .filter((tab) => tab.space === space)
    .map(({ id, url, title, by }): SideTabLine => {
      const isClosed = memory.isClosed(request, id, url);
      const shown = (text: string) => all.find((tab) => tab.id === id)?.hidden.redact(text, url) ?? text;
      return {
        id,
        url: isClosed ? siteOf(url) : shown(shownAddress(url, { longest: 2000 })),
        // Who wrote a page without a site is known only to the page.
        title: isClosed || (request.web && !siteOf(url)) ? '' : shown(title),
        active: id === shownId,
        ...(by && { by: by.name || by.id }),
      };
    });
  const texts = lines.map(({ id, url, title, active, by }) =>
    [
      `${id}${active ? ' (the person looks at it)' : ''}`,
      title || '(no title)',
      url,
      ...(by ? [`opened by ${by}`] : []),
    ].join(' · '),
  );
  return { ok: true, tabs: lines, text: texts.join('\n') || 'This browser has no open tab.' };
}
