import { runOrNotify } from '../../controls/notices/toasts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { openPathTab } from '../../pane/contents/open-tabs.ts';

/** On the PC with its own file manager, elsewhere beside the chat. */
export async function openPcPath(path: string): Promise<void> {
  await runOrNotify<unknown>(
    () => (isPcWindow ? rpc.call('files.openPath', { path }) : openPathTab({ path })),
    'Could not open it',
  );
}
