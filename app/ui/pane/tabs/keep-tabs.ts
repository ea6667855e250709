import { canCall, session } from '../../foundation/link/session.ts';
import { startLocalTabs } from './local-tabs.ts';
import { startPcTabs } from './pc-tabs.ts';

let started = false;

/** Once for the page, as soon as it knows who it is. */
export function keepTabs(): void {
  if (started || !session.peek()) return;
  started = true;
  if (canCall('tabs.set')) startPcTabs();
  else startLocalTabs();
}
