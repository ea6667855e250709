import { render } from 'preact';
import type { DesktopApi } from '../../../common/desktop/desktop-api.ts';
import { keepComposedKeys } from '../../../common/in-page/composed-keys.ts';
import { startOutbox } from '../conversation/outbox/message-outbox.ts';
import { rememberLastChat } from '../data/chats/last-chat.ts';
import { desktopApi } from '../foundation/hosts.ts';
import { watchCompactLayout, watchPageVisible } from '../foundation/layout.ts';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import { followOtherTabs } from '../foundation/link/page-key.ts';
import { startLink } from '../foundation/link/start-link.ts';
import { notePerson } from '../foundation/person-here.ts';
import { clientKind } from '../foundation/platform.ts';
import { wireBackLayers } from '../foundation/routes/go-back.ts';
import { startRouter } from '../foundation/routes/router.ts';
import { restoreTextSizes } from '../foundation/text-size.ts';
import { AppRoot } from '../frame/app-root.tsx';
import { watchRepairState } from '../frame/repair/repair-state.ts';
import { wireLiveStore } from '../live/wire-live-store.ts';
import { recordingActive } from '../voice/voice-state.ts';
import { watchInstallPrompt } from './install-prompt.ts';
import { takeUpLeft } from './take-up-left.ts';
import { applyDocumentAttributes, syncThemeColor, watchThemeShade, wireThemeCss } from './theme.ts';
import { followWrittenDirection } from './written-direction.ts';

/** The link starts last, when everybody who wants to hear of its opening listens. */
export function bootUi(): void {
  keepComposedKeys();
  followWrittenDirection();
  applyDocumentAttributes();
  watchThemeShade();
  syncThemeColor();
  startRouter();
  desktopApi?.onNavigate?.((target) => {
    notePerson();
    fetchCode(
      () => import('../pc-window/open-target.ts'),
      ({ openTarget }) => void openTarget(target),
    );
  });
  watchCompactLayout(recordingActive);
  watchPageVisible();
  restoreTextSizes();
  if (clientKind === 'pwa') startWebApp();
  if (desktopApi) startPcWindow(desktopApi);

  const root = document.getElementById('app');
  if (root) render(<AppRoot />, root);

  // Nothing can be pressed by mistake before the lists have come, so the first screen need not hold the guard.
  fetchCode(
    () => import('./guard-hands.ts'),
    ({ guardHands }) => guardHands(),
  );
  fetchCode(
    () => import('./watch-person.ts'),
    ({ watchPerson }) => watchPerson(),
  );

  wireLiveStore();
  watchRepairState();
  wireThemeCss();
  rememberLastChat();
  void startOutbox().then(takeUpLeft);
  followOtherTabs();
  startLink();
}

function startPcWindow(api: DesktopApi): void {
  fetchCode(
    () => import('../pc-window/start-pc-window.ts'),
    ({ startPcWindow }) => startPcWindow(api),
  );
}

function startWebApp(): void {
  watchInstallPrompt();
  wireBackLayers();
  fetchCode(
    () => import('../web-app/start-web-app.ts'),
    ({ startWebApp }) => startWebApp(),
  );
}
