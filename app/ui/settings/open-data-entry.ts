import { runOrNotify } from '../controls/notices/toasts.ts';
import { joinPcPath } from '../data/files/join-pc-path.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { openFileTab, openFolderTab } from '../pane/contents/open-tabs.ts';
import { openPathWithSystem } from '../pane/contents/path-menu.ts';

type Base = 'path' | 'workspace';

/** Opens a file or folder of the data folder or the workspace in the side pane; a missing folder by its nearest parent. */
export async function openDataEntry(relative: string, base: Base = 'path'): Promise<void> {
  await runOrNotify(async () => {
    const root = (await rpc.call('system.root'))[base];
    if (isFile(relative)) return openFileTab({ path: joinPcPath(root, relative) }, { create: true });
    for (const parts = relative.split('/'); parts.length > 0; parts.pop()) {
      const path = joinPcPath(root, parts.join('/'));
      if (!(await rpc.call('files.listPath', { path })).missing) return openFolderTab({ path });
    }
    openFolderTab({ path: root });
  }, 'Could not open it');
}

/** Opens it with the PC's own program. */
export async function openDataEntryOutside(relative: string): Promise<void> {
  const root = await runOrNotify(() => rpc.call('system.root'), 'Could not open it');
  if (root) await openPathWithSystem(joinPcPath(root.path, relative));
}

export function isFile(relative: string): boolean {
  return relative.includes('.');
}
