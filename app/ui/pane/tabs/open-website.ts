import { signal } from '@preact/signals';
import { newId } from '../../../../common/ids.ts';
import { openPane, type TabPlace } from './open-pane.ts';

/** The PC that keeps this page's tabs, once it says that its window can show websites. */
export const websitePc = signal<string | null>(null);

export function newWebTabId(): string {
  return newId('req').replace('req_', 'web-');
}

/** In the window of the PC, which shows it here. */
export function openWebsite(url: string, where: TabPlace): void {
  const device = websitePc.peek();
  if (!device) throw new Error('The browser is part of the desktop app.');
  openPane({ kind: 'remote', device, tab: newWebTabId(), url }, where);
}
