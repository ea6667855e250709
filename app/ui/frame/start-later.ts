import { startCalls } from '../calls/start-calls.ts';
import { watchNewTabs } from '../pane/tabs/watch-new-tabs.ts';

/** What can wait until the first screen stands. The answer ends what needs live data. */
export function startLater(): () => void {
  startCalls();
  return watchNewTabs();
}
