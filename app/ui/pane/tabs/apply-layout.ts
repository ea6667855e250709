import type { WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { writesInPane } from '../websites/where-hands-are.ts';
import { firstOfEach, tabsOfLayout } from './stored-tabs.ts';
import { earlyTabs, shownOf, tabsOf, workspaceTabs } from './tab-store.ts';

/** Takes a stored layout. `before` is the one that it follows. */
export function applyLayout(layout: WorkspaceLayout, before: WorkspaceLayout): void {
  const spaces = Object.keys({ ...workspaceTabs.peek(), ...layout }).map((space) => {
    const stored = tabsOfLayout(layout[space]);
    const own = { tabs: tabsOf(space), shown: shownOf(space) };
    const early = own.tabs.filter(({ id }) => earlyTabs.get(space)?.has(id));
    const blank = own.tabs.filter(({ kind }) => kind === 'new');
    const tabs = firstOfEach([...stored.tabs.map((tab) => early.find(({ id }) => id === tab.id) ?? tab), ...early]);
    // A new tab is in no layout: it keeps its place, and stays in front until another window shows something else.
    const placed = blank.reduce((all, tab) => all.toSpliced(own.tabs.indexOf(tab), 0, tab), tabs);
    const staying = layout[space]?.shown === before[space]?.shown ? [...early, ...blank] : early;
    const news = stored.tabs.find(({ id }) => id === stored.shown);
    // What a page opens has its opener's agent and time.
    const isAgents = news?.by?.at !== undefined && !own.tabs.some(({ by }) => by?.at === news.by?.at);
    const stays = staying.some(({ id }) => id === own.shown) || (isAgents && own.shown !== '' && writesInPane());
    const shown = stays ? own.shown : stored.shown || own.shown;
    return [space, { tabs: JSON.stringify(placed) === JSON.stringify(own.tabs) ? own.tabs : placed, shown }] as const;
  });
  earlyTabs.clear();
  workspaceTabs.value = Object.fromEntries(spaces.filter(([, { tabs }]) => tabs.length > 0));
}
