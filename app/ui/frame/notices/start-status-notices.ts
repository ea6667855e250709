import { together } from '../../controls/listen.ts';
import { addNoticeProvider } from '../../controls/notices/notices.ts';
import { toastNotices } from '../../controls/notices/toasts.ts';
import { connectionFacts, watchConnection } from '../connection/connection-facts.ts';
import { connectionNotice } from '../connection/connection-text.ts';

/** The order decides among notices of equal priority. */
export function startStatusNotices(): () => void {
  return together(
    watchConnection(),
    addNoticeProvider(() => connectionNotice(connectionFacts())),
    addNoticeProvider(toastNotices),
  );
}
