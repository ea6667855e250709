import { type MenuSection, sectionOf } from '../controls/menus/menu-sections.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { joinPcPath } from '../data/files/join-pc-path.ts';
import { compactLayout } from '../foundation/layout.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { isPcWindow } from '../foundation/platform.ts';
import { openFileTab, openFolderTab } from '../pane/contents/open-tabs.ts';
import { canOpenWithSystem } from '../pane/contents/path-menu.ts';

/** The data folder, or the workspace. */
export type EntryBase = 'path' | 'workspace';

/** In the side pane. A folder that is not there yet opens by its nearest parent, and a file is made. */
export async function openDataEntry(entry: string, base?: EntryBase): Promise<void> {
  if (isPcWindow && compactLayout.value) return openEntryWithSystem(entry, base);
  await runOrNotify(async () => {
    const [path = '', ...parents] = await entryPaths(entry, base);
    if (/[^/]\.\w+$/.test(entry)) return openFileTab({ path }, { create: true });
    for (const folder of [path, ...parents]) {
      if (!(await rpc.call('files.listPath', { path: folder })).missing) return openFolderTab({ path: folder });
    }
  }, 'Could not open it');
}

export function entryMenu(entry: string, base?: EntryBase): MenuSection[] {
  const onSelect = () => openEntryWithSystem(entry, base);
  return [sectionOf([canOpenWithSystem() && { label: 'Open with system', icon: 'app-window', onSelect }])];
}

/** With the PC's own program, or its nearest parent that opens. */
async function openEntryWithSystem(entry: string, base?: EntryBase): Promise<void> {
  await runOrNotify(async () => {
    let failure: unknown;
    for (const path of await entryPaths(entry, base)) {
      try {
        return await rpc.call('files.openPath', { path });
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }, 'Could not open it');
}

/** The entry, its parents, and the base last. */
async function entryPaths(entry: string, base: EntryBase = 'path'): Promise<string[]> {
  const root = (await rpc.call('system.root'))[base];
  const parts = entry.split('/');
  return [...parts.map((_, above) => joinPcPath(root, parts.slice(0, parts.length - above).join('/'))), root];
}
