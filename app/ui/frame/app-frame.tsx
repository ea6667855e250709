import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { together } from '../controls/listen.ts';
import { liveDataShown, loadError, storeLoaded } from '../data/load/store-state.ts';
import { desktopApi } from '../foundation/hosts.ts';
import { compactLayout } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { route } from '../foundation/routes/router.ts';
import { DesktopFrame } from './desktop/desktop-frame.tsx';
import { MobileShell } from './mobile/mobile-shell.tsx';
import { startStatusNotices } from './notices/start-status-notices.ts';
import { OpeningScreen } from './opening-screen.tsx';
import { GlobalOverlays } from './overlays/global-overlays.tsx';
import { startAppShortcuts } from './shortcuts/app-shortcuts.ts';
import { isFetched } from './views/areas.ts';
import { followAreas } from './views/follow-areas.ts';

export function AppFrame() {
  const compact = compactLayout.value;
  useLayoutEffect(() => together(startAppShortcuts(), startStatusNotices(), followAreas()), []);
  useEffect(() => void desktopApi?.setTitleBarLayout?.(compact ? 'compact' : 'columns'), [compact]);
  const opened = useRef(false);
  const fetched = opened.current || isFetched(route.value);
  const failed = loadError.value !== null && rpc.isOpen;
  opened.current ||= (storeLoaded.value || failed) && fetched;
  const live = liveDataShown.value;
  useEffect(() => {
    if (!live) return undefined;
    const later = import('./start-later.ts').then(
      ({ startLater }) => startLater(),
      // The runtime went away before the code came; it is asked for again with the next live data.
      () => undefined,
    );
    return () => void later.then((stop) => stop?.());
  }, [live]);
  return (
    <>
      {opened.current ? compact ? <MobileShell /> : <DesktopFrame /> : <OpeningScreen />}
      <GlobalOverlays />
    </>
  );
}
