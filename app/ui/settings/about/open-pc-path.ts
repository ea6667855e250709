import { runOrNotify } from '../../controls/notices/toasts.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { openPathTab } from '../../pane/contents/open-tabs.ts';
import { systemOpener } from '../../pane/contents/path-menu.ts';

/** On the PC with its own file manager, elsewhere beside the chat. */
export async function openPcPath(path: string): Promise<void> {
  const open = isPcWindow ? systemOpener() : undefined;
  if (open) await open(path);
  else await runOrNotify(() => openPathTab({ path }), 'Could not open it');
}
