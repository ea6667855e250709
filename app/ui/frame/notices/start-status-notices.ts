import { effect, untracked } from '@preact/signals';
import { Lazy } from '../../controls/lazy.tsx';
import { together } from '../../controls/listen.ts';
import { addNoticeProvider } from '../../controls/notices/notices.ts';
import { toastNotices } from '../../controls/notices/toasts.ts';
import { watchWorkState } from '../../data/work-state.ts';
import { connectionFacts, linkDownTimer } from '../connection/connection-facts.ts';
import { connectionNotice } from '../connection/connection-text.ts';
import { missingOverlayNotice } from '../overlays/overlays.ts';

/** Most of what notices tell of is not needed to draw the first screen. */
const setupNotices = new Lazy(async () => (await import('./setup-notices.ts')).startSetupNotices);

/** The order decides among notices of equal priority. */
export function startStatusNotices(): () => void {
  return together(
    watchWorkState(),
    linkDownTimer(),
    addNoticeProvider(() => connectionNotice(connectionFacts())),
    addNoticeProvider(toastNotices),
    addNoticeProvider(missingOverlayNotice),
    effect(() => {
      const start = setupNotices.get();
      return start && untracked(start);
    }),
  );
}
