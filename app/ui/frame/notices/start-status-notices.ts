import { together } from '../../controls/listen.ts';
import { addNoticeProvider } from '../../controls/notices/notices.ts';
import { toastNotices } from '../../controls/notices/toasts.ts';
import { watchWorkState } from '../../data/work-state.ts';
import { connectionFacts, linkDownTimer } from '../connection/connection-facts.ts';
import { connectionNotice } from '../connection/connection-text.ts';
import { requestNotice } from './request-notice.ts';
import { startSetupNotices } from './setup-notices.ts';
import { workStopNotice } from './work-stop-notice.ts';

/** The order decides among notices of equal priority. */
export function startStatusNotices(): () => void {
  return together(
    watchWorkState(),
    linkDownTimer(),
    addNoticeProvider(() => connectionNotice(connectionFacts())),
    addNoticeProvider(workStopNotice),
    addNoticeProvider(requestNotice),
    addNoticeProvider(toastNotices),
    startSetupNotices(),
  );
}
