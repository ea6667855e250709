import './opening-screen.css';
import { useEffect, useLayoutEffect, useRef } from 'preact/hooks';
import { Centered } from '../controls/empty-state.tsx';
import { together } from '../controls/listen.ts';
import { StatusHost } from '../controls/notices/status-host.tsx';
import { Spinner } from '../controls/spinner.tsx';
import { liveDataShown, loadError, storeLoaded } from '../data/load/store-state.ts';
import { feedbackCells } from '../feedback/key/feedback-cells.tsx';
import { desktopApi } from '../foundation/hosts.ts';
import { compactLayout } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { route } from '../foundation/routes/router.ts';
import { linkIsAway } from './connection/connection-facts.ts';
import { DesktopFrame } from './desktop/desktop-frame.tsx';
import { FrameHeader } from './header/frame-header.tsx';
import { MobileShell } from './mobile/mobile-shell.tsx';
import { startStatusNotices } from './notices/start-status-notices.ts';
import { GlobalOverlays } from './overlays/global-overlays.tsx';
import { ProfileButton } from './profile/profile-button.tsx';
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

/**
 * Stands until the first data is there. Whatever the frame drew before would move: places, rights and widths are all
 * part of that data. Where the data doesn't come, the person still gets at their companies and at a report.
 */
function OpeningScreen() {
  const profile = { id: 'profile', slot: <ProfileButton size={26} placement="bottom-end" /> };
  return (
    <main id="main" class="opening-screen">
      <FrameHeader cells={[...feedbackCells(), ...(linkIsAway.value ? [profile] : [])]} />
      <StatusHost />
      <Centered>
        <Spinner />
      </Centered>
    </main>
  );
}
