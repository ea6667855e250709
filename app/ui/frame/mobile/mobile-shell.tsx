import './mobile-shell.css';
import { useEffect, useRef } from 'preact/hooks';
import { classes } from '../../controls/classes.ts';
import { ErrorBoundary } from '../../controls/error-boundary.tsx';
import { lazyView } from '../../controls/lazy.tsx';
import { StatusHost } from '../../controls/notices/status-host.tsx';
import { workspaceSheetOpen } from '../../foundation/page-signals.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { route } from '../../foundation/routes/router.ts';
import { phoneView } from '../views/views.tsx';
import { MobileTopBar } from './mobile-top-bar.tsx';
import { TabBar } from './tab-bar.tsx';

const LazyGestures = lazyView(async () => (await import('./screen-gestures.tsx')).ScreenGestures);
const LazySheet = lazyView(async () => (await import('./workspace-sheet.tsx')).WorkspaceSheet);

/** One column: a list over the tab bar, or a detail pushed over both. */
export function MobileShell() {
  const screen = useRef<HTMLElement>(null);
  const view = phoneView(route.value);
  const pushed = view.pushed || view.back !== undefined;

  useEffect(() => {
    workspaceSheetOpen.value = false;
  }, [route.value]);

  return (
    <div class={classes('mobile-shell', pushed && 'pushed', view.pushed && 'own-header')}>
      {!view.pushed && <MobileTopBar key={view.key} view={view} />}
      <main id="main" ref={screen}>
        <ErrorBoundary key={view.key}>{view.body}</ErrorBoundary>
        {!workspaceSheetOpen.value && <StatusHost />}
        <LazyGestures screen={screen} view={view} pulls={!pushed && !isPcWindow} />
      </main>
      {!pushed && <TabBar />}
      {workspaceSheetOpen.value && <LazySheet />}
    </div>
  );
}
