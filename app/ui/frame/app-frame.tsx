import { useEffect } from 'preact/hooks';
import { addNoticeProvider } from '../controls/notices/notices.ts';
import { toastNotices } from '../controls/notices/toasts.ts';
import { compactLayout } from '../foundation/platform.ts';
import { connectionFacts, watchConnection } from './connection/connection-facts.ts';
import { connectionNotice } from './connection/connection-text.ts';
import { DesktopFrame } from './desktop/desktop-frame.tsx';
import { MobileShell } from './mobile/mobile-shell.tsx';

export function AppFrame() {
  useEffect(startStatusNotices, []);
  return compactLayout.value ? <MobileShell /> : <DesktopFrame />;
}

/** The order decides among notices of equal priority. */
function startStatusNotices(): () => void {
  const stops = [
    watchConnection(),
    addNoticeProvider(() => connectionNotice(connectionFacts())),
    addNoticeProvider(toastNotices),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
