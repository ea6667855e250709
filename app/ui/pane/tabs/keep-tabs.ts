import { batch, effect, untracked } from '@preact/signals';
import { maxClosedTabs } from '../../../../common/methods/tabs.ts';
import { GLOBAL_SPACE, type SideTabs, tabSpace, type WorkspaceLayout } from '../../../../common/records/side-tabs.ts';
import { listen } from '../../controls/listen.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { writeLocal } from '../../foundation/storage/local-store.ts';
import { followWebsites, websitePc, windowBrowser } from '../websites/websites-here.ts';
import { writesInPane } from '../websites/where-hands-are.ts';
import { isListed, lentTabs, mergePersonTabs, pcTabChanges } from './layout-changes.ts';
import { firstOfEach, layoutOfSpace, loadLocalTabs, localShownKey, localTabsKey, tabsOfLayout } from './stored-tabs.ts';
import { earlyTabs, layoutNow, markEarly, shownTabId, tabsOf, workspaceReady, workspaceTabs } from './tab-store.ts';
import { isPanelTab } from './workspace-tab.ts';

let started = false;

/** Once for the page, as soon as it knows who it is. */
export function keepTabs(): void {
  if (started || !session.peek()) return;
  started = true;
  if (canCall('tabs.set')) startPcTabs();
  else startLocalTabs();
}

/** A colleague's own tabs stay in their browser. What the PC shows them stands before these; nothing is sent to it. */
function startLocalTabs(): void {
  let fromPc: WorkspaceLayout = {};
  let lent: WorkspaceLayout = {};
  let following = false;

  function merge(local: WorkspaceLayout, lentBefore?: WorkspaceLayout): void {
    const merged = mergePersonTabs(local, fromPc, lentBefore);
    // Storing what was only taken over would set two windows answering each other.
    following = true;
    applyLayout(merged, merged);
    following = false;
  }

  function take({ spaces }: SideTabs): void {
    const [local, lentBefore] = [layoutNow(), lent];
    fromPc = spaces;
    lent = lentTabs(spaces, local, lentBefore);
    merge(local, lentBefore);
  }

  workspaceTabs.subscribe((spaces) => {
    if (following) return;
    earlyTabs.clear();
    const lists = Object.entries(spaces).map(([key, { tabs }]) => [
      key,
      tabs.filter((tab) => isPanelTab(tab) && !isListed(lent, key, tab.id)),
    ]);
    writeLocal(localTabsKey, JSON.stringify(Object.fromEntries(lists)));
    writeLocal(localShownKey, shownTabId(GLOBAL_SPACE));
  });
  listen(window, 'storage', ({ key }) => {
    if (key !== localTabsKey) return;
    const spaces = Object.entries(loadLocalTabs()).map(([space, { tabs }]) => [
      space,
      layoutOfSpace({ tabs, shown: shownTabId(space) }),
    ]);
    merge(Object.fromEntries(spaces));
  });
  rpc.on('tabs.changed', take);
  effect(() => {
    if (rpc.isOpen && canCall('tabs.get')) rpc.call('tabs.get').then(take, () => {});
  });
  workspaceReady.value = true;
}

/**
 * The PC keeps the layout, and every window follows it. A window sends only what differs from the PC's last word, so
 * a layout never travels back.
 */
function startPcTabs(): void {
  let known: WorkspaceLayout = {};
  /** The PC's last word, without what was sent since. */
  let heard = known;
  /** `known` came over the link that is open now. */
  let current = false;
  let unanswered = 0;
  let sent = 0;
  let missedNews = false;

  function take({ device, websites, spaces }: SideTabs): void {
    websitePc.value = websites || windowBrowser ? device : null;
    // It was said before this window's last change, and would undo it.
    missedNews = unanswered > 0;
    if (missedNews) return;
    const before = known;
    const withShown = Object.entries(spaces).map(([key, { tabs, shown }]) => [
      key,
      shown ? { shown, tabs } : tabSpace(tabs, shownTabId(key)),
    ]);
    known = heard = Object.fromEntries(withShown);
    current = true;
    batch(() => {
      applyLayout(known, before);
      workspaceReady.value = true;
    });
  }

  function read(): void {
    const asked = sent;
    rpc.call('tabs.get').then(
      (tabs) => asked === sent && take(tabs),
      () => (workspaceReady.value = true),
    );
  }

  async function send(layout: WorkspaceLayout): Promise<void> {
    const changes = pcTabChanges(known, layout);
    if (!changes) return;
    known = { ...known, ...changes.spaces };
    sent++;
    unanswered++;
    const change = { ...changes, closed: changes.closed.slice(0, maxClosedTabs) };
    const taken = await runOrNotify(() => rpc.call('tabs.set', change), 'The PC did not take that tab change');
    if (!taken) keepUntaken(changes.spaces);
    // What other windows changed meanwhile was not heard.
    if (--unanswered === 0 && (taken || missedNews || !current)) read();
  }

  /** The person may be typing in a tab that the PC did not take: it stays, and goes out with the next change. */
  function keepUntaken(spaces: WorkspaceLayout): void {
    for (const [space, { tabs }] of Object.entries(spaces)) {
      const stored = heard[space] ?? { tabs: [] };
      known = { ...known, [space]: stored };
      for (const { id } of tabs) if (!stored.tabs.some((tab) => tab.id === id)) markEarly(space, id);
    }
  }

  for (const key of [localTabsKey, localShownKey] as const) writeLocal(key, undefined);
  followWebsites();
  rpc.on('tabs.changed', take);
  effect(() => {
    if (rpc.isOpen) untracked(read);
    else current = false;
  });
  workspaceTabs.subscribe(() => {
    if (!current) return;
    earlyTabs.clear();
    void send(layoutNow());
  });
}

/** Takes a stored layout. `before` is the one that it follows. */
function applyLayout(layout: WorkspaceLayout, before: WorkspaceLayout): void {
  const spaces = Object.keys({ ...workspaceTabs.peek(), ...layout }).map((space) => {
    const stored = tabsOfLayout(layout[space]);
    const own = { tabs: tabsOf(space), shown: shownTabId(space) };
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
