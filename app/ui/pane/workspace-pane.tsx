import { Centered } from '../controls/empty-state.tsx';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { lazyView } from '../controls/lazy.tsx';
import { Spinner } from '../controls/spinner.tsx';
import { session } from '../foundation/link/session.ts';
import { fullPane } from '../foundation/page-signals.ts';
import { PaneNote } from './contents/pane-content.tsx';
import { NewTabPage } from './new-tab/new-tab-page.tsx';
import { followWebsiteKeys, onPaneKey } from './pane-keys.ts';
import { frontSpace, PaneSpace, paneTabs, placedKey } from './pane-space.ts';
import { paneViews } from './pane-views.ts';
import { regionSource } from './pointing/mark-region.ts';
import { TabStrip } from './strip/tab-strip.tsx';
import { keepTabs } from './tabs/keep-tabs.ts';
import { newWebTabId } from './tabs/open-website.ts';
import { shownTab, workspaceReady } from './tabs/tab-store.ts';
import { tabKindIcon, tabTitle } from './tabs/tab-titles.ts';
import type { WorkspaceTab } from './tabs/workspace-tab.ts';
import { isPanelTab } from './tabs/workspace-tab.ts';
import { BrowserToolbar } from './toolbar/browser-toolbar.tsx';
import { useKeptFocus } from './use-kept-focus.ts';
import { isHere } from './websites/websites-here.ts';
import { followHands, turnToPane } from './websites/where-hands-are.ts';
import './workspace-pane.css';
import type { FunctionComponent } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { route } from '../foundation/routes/router.ts';

const LazyRegionDialog = lazyView(async () => (await import('./pointing/region-dialog.tsx')).RegionDialog);

/** Stands in an empty pane. It is no tab of the layout until the person makes something of it. */
const blankTab: WorkspaceTab = { kind: 'new', id: newWebTabId() };

/** The strip, the toolbar and the tab in front. */
export function WorkspacePane() {
  const pane = useRef<HTMLDivElement>(null);
  const bodyId = useId();
  const space = frontSpace.value;
  const blank = workspaceReady.value ? blankTab : undefined;
  const tab = shownTab(space) ?? blank;
  const tabs = paneTabs();

  useLayoutEffect(keepTabs, [session.value]);
  useLayoutEffect(followWebsiteKeys, []);
  useLayoutEffect(followHands, []);
  useLayoutEffect(turnToPane, [workspaceReady.value]);
  // The full view would hide the screen that the person goes to.
  useLayoutEffect(() => () => void (fullPane.value = false), [route.value]);
  useKeptFocus(pane, '.pane-tab > [aria-selected="true"]');

  return (
    <PaneSpace.Provider value={space}>
      <div class="workspace-pane" ref={pane} onKeyDownCapture={(event) => onPaneKey(event, space)}>
        {tab ? (
          <>
            <TabStrip
              tabs={tabs.length > 0 ? tabs : [{ space, tab }]}
              shown={placedKey({ space, tab })}
              bodyId={bodyId}
            />
            <BrowserToolbar tab={tab} />
            <div
              class="pane-body"
              id={bodyId}
              role="tabpanel"
              aria-label={tabTitle(tab)}
              tabIndex={-1}
              // A website that has yet to come gets the keyboard then.
              onKeyDown={(event) => {
                if (event.key === 'Tab' && event.target === event.currentTarget && isHere(tab)) event.preventDefault();
              }}
            >
              <ErrorBoundary key={placedKey({ space, tab })}>
                <PaneEntryView tab={tab} />
              </ErrorBoundary>
            </div>
          </>
        ) : (
          <Centered>
            <Spinner />
          </Centered>
        )}
        {regionSource.value && <LazyRegionDialog />}
      </div>
    </PaneSpace.Provider>
  );
}

function PaneEntryView({ tab }: { tab: WorkspaceTab }) {
  if (tab.kind === 'new') return <NewTabPage id={tab.id} />;
  // The types cannot follow that a kind's view gets a tab of that kind.
  const View = (isPanelTab(tab) ? paneViews[tab.kind] : undefined) as
    | FunctionComponent<{ tab: WorkspaceTab }>
    | undefined;
  if (View) return <View tab={tab} />;
  return <PaneNote icon={tabKindIcon(tab)} text="This tab cannot be shown here." />;
}
