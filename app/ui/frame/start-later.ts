import { startCalls } from '../calls/start-calls.ts';
import { replaceBrowserMenu } from '../controls/menus/text-menu.ts';
import { addNoticeProvider } from '../controls/notices/notices.ts';
import { isOnPc, isPcWindow } from '../foundation/platform.ts';
import { watchNewTabs } from '../pane/tabs/watch-new-tabs.ts';
import { keepFocus } from './focus/keep-focus.ts';
import { followNews } from './heard/follow-news.ts';
import { microphoneNotice } from './notices/microphone-notice.ts';
import { startZoneQuestion } from './notices/zone-question.ts';

let started = false;

/** What can wait until the first screen stands. The answer ends what needs live data. */
export function startLater(): () => void {
  startCalls();
  if (!started) {
    started = true;
    keepFocus();
    followNews();
    addNoticeProvider(microphoneNotice);
    if (isOnPc) startZoneQuestion();
    if (isPcWindow) replaceBrowserMenu();
  }
  return watchNewTabs();
}
