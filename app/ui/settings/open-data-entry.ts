import { runOrNotify } from '../controls/notices/toasts.ts';
import { joinPcPath } from '../data/files/join-pc-path.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { openFileTab, openFolderTab } from '../pane/contents/open-tabs.ts';

/** Opens a file of the data folder in the side pane. */
export async function openDataFile(relative: string): Promise<void> {
  await runOrNotify(
    async () => openFileTab({ path: joinPcPath((await rpc.call('system.root')).path, relative) }),
    'Could not open it',
  );
}

type Base = 'path' | 'workspace';

/** Opens a folder of the data folder or the workspace in the side pane; one that is not there yet, by its nearest parent. */
export async function openDataEntry(relative: string, base: Base = 'path'): Promise<void> {
  await runOrNotify(async () => {
    const root = (await rpc.call('system.root'))[base];
    for (const parts = relative.split('/'); parts.length > 0; parts.pop()) {
      const path = joinPcPath(root, parts.join('/'));
      if (!(await rpc.call('files.listPath', { path })).missing) return openFolderTab({ path });
    }
    openFolderTab({ path: root });
  }, 'Could not open it');
}
