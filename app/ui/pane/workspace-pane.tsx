import { Centered } from '../controls/empty-state.tsx';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { lazyView } from '../controls/lazy.tsx';
import { Spinner } from '../controls/spinner.tsx';
import { session } from '../foundation/link/session.ts';
import { fullAreaSpace } from '../foundation/page-signals.ts';
import { PaneNote } from './contents/pane-content.tsx';
import { NewTabPage } from './new-tab/new-tab-page.tsx';
import { followWebsiteKeys, onPaneKey } from './pane-keys.ts';
import { PaneSpace } from './pane-space.ts';
import { paneViews } from './pane-views.ts';
import { regionSource } from './pointing/mark-region.ts';
import { TabStrip } from './strip/tab-strip.tsx';
import { keepTabs } from './tabs/keep-tabs.ts';
import { showNewTab } from './tabs/tab-actions.ts';
import { shownTab, tabsOf, workspaceReady } from './tabs/tab-store.ts';
import { tabKindIcon, tabTitle } from './tabs/tab-titles.ts';
import type { WorkspaceTab } from './tabs/workspace-tab.ts';
import { isPanelTab } from './tabs/workspace-tab.ts';
import { BrowserToolbar } from './toolbar/browser-toolbar.tsx';
import { useKeptFocus } from './use-kept-focus.ts';
import './workspace-pane.css';
import type { FunctionComponent } from 'preact';
import { useId, useLayoutEffect, useRef } from 'preact/hooks';
import { route } from '../foundation/routes/router.ts';

const LazyRegionDialog = lazyView(async () => (await import('./pointing/region-dialog.tsx')).RegionDialog);

/** The strip, the toolbar and the shown tab of one space. */
export function WorkspacePane({ space }: { space: string }) {
  const pane = useRef<HTMLDivElement>(null);
  const bodyId = useId();
  const ready = workspaceReady.value;
  const tabs = tabsOf(space);
  const tab = shownTab(space);

  useLayoutEffect(keepTabs, [session.value]);
  useLayoutEffect(followWebsiteKeys, []);
  useLayoutEffect(() => {
    if (ready && tabsOf(space).length === 0) showNewTab(space);
  }, [ready, tabs.length, space]);
  // The full view would hide the screen that the person goes to.
  useLayoutEffect(() => () => endFullView(space), [space, route.value]);
  useKeptFocus(pane, '.pane-tab > [aria-selected="true"]');

  return (
    <PaneSpace.Provider value={space}>
      <div class="workspace-pane" ref={pane} onKeyDownCapture={(event) => onPaneKey(event, space)}>
        {tab ? (
          <>
            <TabStrip tabs={tabs} shown={tab.id} bodyId={bodyId} />
            <BrowserToolbar tab={tab} />
            <div class="pane-body" id={bodyId} role="tabpanel" aria-label={tabTitle(tab)}>
              <ErrorBoundary key={tab.id}>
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

function endFullView(space: string): void {
  if (fullAreaSpace.peek() === space) fullAreaSpace.value = null;
}
