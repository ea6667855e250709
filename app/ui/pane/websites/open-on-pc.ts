import { GLOBAL_SPACE } from '../../../../common/records/side-tabs.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { revealPane } from '../tabs/open-pane.ts';
import { websitePc } from './websites-here.ts';

/** A sign-in that returns to the PC can be done from elsewhere in a website there. */
export function canOpenOnPc(): boolean {
  return !isOnPc && websitePc.value !== null && canCall('side.open');
}

export async function openOnPc(url: string): Promise<void> {
  const opened = await runOrNotify(() => rpc.call('side.open', { url }), 'The PC could not open that page');
  if (opened) revealPane(GLOBAL_SPACE);
}
