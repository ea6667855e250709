import { startCalls } from '../calls/start-calls.ts';
import { watchNewTabs } from '../pane/tabs/watch-new-tabs.ts';
import { keepFocus } from './focus/keep-focus.ts';
import { followNews } from './heard/follow-news.ts';

let started = false;

/** What can wait until the first screen stands. The answer ends what needs live data. */
export function startLater(): () => void {
  startCalls();
  if (!started) {
    started = true;
    keepFocus();
    followNews();
  }
  return watchNewTabs();
}
