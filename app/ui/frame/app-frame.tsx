import { useEffect, useLayoutEffect } from 'preact/hooks';
import { together } from '../controls/listen.ts';
import { storeLoaded } from '../data/load/store-state.ts';
import { compactLayout, desktopBridge } from '../foundation/platform.ts';
import { DesktopFrame } from './desktop/desktop-frame.tsx';
import { MobileShell } from './mobile/mobile-shell.tsx';
import { startStatusNotices } from './notices/start-status-notices.ts';
import { GlobalOverlays } from './overlays/global-overlays.tsx';
import { startAppShortcuts } from './shortcuts/app-shortcuts.ts';
import { followAreas } from './views/follow-areas.ts';

export function AppFrame() {
  const compact = compactLayout.value;
  useLayoutEffect(() => together(startAppShortcuts(), startStatusNotices(), followAreas()), []);
  useEffect(() => void desktopBridge?.setTitleBarLayout?.(compact ? 'compact' : 'columns'), [compact]);
  const loaded = storeLoaded.value;
  useEffect(() => {
    if (!loaded) return undefined;
    const watching = import('../pane/tabs/watch-new-tabs.ts').then(({ watchNewTabs }) => watchNewTabs());
    return () => void watching.then((stop) => stop());
  }, [loaded]);
  return (
    <>
      {compact ? <MobileShell /> : <DesktopFrame />}
      <GlobalOverlays />
    </>
  );
}
