import { canCall, session } from '../../foundation/link/session.ts';

/** Before the first answer nobody is turned away. */
export function mayWatchBrowsers(): boolean {
  return session.value === null || canCall('browser.pull');
}
